/*
 * Chooses the one component that draws a waiting card. The features get the first say through
 * their own list of cards, then the card's kind decides, and what remains is a question, split
 * into sign-in, secret and plain question. The order matters: the questions are read only once
 * permissions and pictures have returned.
 */
import type { Thread } from '../../lib/types/thread.ts';
import type { WaitingCard } from '../state/cards.ts';
import { markOfCard } from '../state/waiting.ts';
import { PermissionCard } from './permission-card.tsx';
import { PictureCard } from './picture-card.tsx';
import { QuestionCard } from './question-card.tsx';
import { SecretCard } from './secret-card.tsx';
import { SignInCard } from './sign-in-card.tsx';
import { useWorkspace } from '../state/workspace.ts';

export function Card({ card, thread, focus = false }: { card: WaitingCard; thread: Thread; focus?: boolean }) {
  const own = useWorkspace().features.cards.find(({ takes }) => takes(card));
  if (own) return <own.Card card={card} thread={thread} focus={focus} />;
  if (card.kind === 'permission') return <PermissionCard request={card.request} thread={thread} focus={focus} />;
  if (card.kind === 'picture') return <PictureCard card={card.request} thread={thread} focus={focus} />;
  const target = card.request.questions[0]?.mcpSignIn;
  if (target) return <SignInCard card={card.request} target={target} thread={thread} focus={focus} />;
  const secret = markOfCard(card) === 'secret';
  // The question card is keyed by the card's id, so when another question follows, React mounts it
  // afresh and no state of the last one carries over.
  return secret ? (
    <SecretCard card={card.request} thread={thread} focus={focus} />
  ) : (
    <QuestionCard key={card.id} card={card.request} thread={thread} focus={focus} />
  );
}
