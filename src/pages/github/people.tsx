import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { moment } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';
import { githubAccountOf } from './github-account.ts';

/** Names an account by its login, and the reader's own by the given word. */
export function useNameOf(you = 'You'): (login: string) => string {
  const own = useSelected(
    githubAccountOf(useWorkspace()).status,
    (status) => status?.accounts.find(({ active }) => active)?.login,
  );
  return (login) => (login === own ? you : login);
}

/** The shortest word for one of GitHub's times. */
export function useMomentOf(): (time: string) => string {
  const now = useNow(60_000);
  return (time) => (time ? moment(Date.parse(time), now) : '');
}

export function Avatar({ login, url }: { login: string; url: string | null }) {
  const { api } = useWorkspace();
  const inlined = useAnswer(
    login,
    async () => Object.values(await api.invoke('github:resolveAvatars', [{ login, avatarUrl: url }]))[0],
  )?.value;
  return inlined ? <img className="m avatar" src={inlined} alt="" /> : <i className="m avatar" />;
}
