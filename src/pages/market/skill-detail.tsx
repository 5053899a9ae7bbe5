/*
 * Shows one skill of the market: its facts, where it is installed, what the last update made of
 * it, its audits and its text. The page is read by `marketId`, while `copies` and `results` come
 * in from the parent, so those parts show even while the page is still being read or has failed.
 * Installing, replacing and removing all go through the parent's `work`, whose `version` rises
 * when a job ends and is handed to the page's read. Removing and replacing first put a question to
 * the reader; installing starts from the dialog.
 */
import { useState } from 'react';
import { APP_NAME } from '../../lib/brand.ts';
import { skillBody } from '../../lib/skills/skill-frontmatter.ts';
import {
  INSTALL_SCOPES,
  type SkillInstallRequest,
  type SkillLocation,
  type SkillMarketDetail,
  type SkillUpdateResult,
} from '../../lib/types/tools/skill-market.ts';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Detail, DetailHeading } from '../ui/patterns/frame.tsx';
import { Mark } from '../ui/mark.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { InstallSkillDialog } from './install-skill-dialog.tsx';
import type { Work } from './use-work.ts';

/**
 * Looked up by an audit's `status`, so a new status needs an entry here or its row fails to draw.
 * `as const` keeps the marks as literals instead of widening them to `string`.
 */
const AUDIT_LOOKS = {
  pass: { mark: 'done', word: 'Passed' },
  warn: { mark: 'review', word: 'Warns' },
  fail: { mark: 'fail', word: 'Failed' },
} as const;

/**
 * The one key by which listings, installed copies and update results are matched. `source` may
 * itself hold slashes: `a/b` and `c` give `a/b/c`. A missing `source` would be written out as the
 * word `undefined`, so places without one must be filtered out first, as the market tab does
 * before it groups them.
 */
export const marketIdOf = ({ source, skillId }: { source?: string; skillId: string }): string => `${source}/${skillId}`;

interface Props {
  marketId: string;
  copies: readonly SkillLocation[];
  /** What the last update made of its copies. */
  results: readonly SkillUpdateResult[];
  work: Work;
  /** Its form is open, and must outlast a search that is still under way. */
  onInstall: () => void;
}

export function SkillDetail({ marketId, copies, results, work, onInstall }: Props) {
  const { api, asked } = useWorkspace();
  const [tries, setTries] = useState(0);
  // Lives in this component, so the open form is lost when the parent mounts another `marketId` in
  // its place.
  const [isInstalling, setInstalling] = useState(false);
  // `marketId` is not part of the key: the parent mounts this component anew for each id, and that
  // must stay so. Raising `tries` changes the key for a retry.
  const answer = useAnswer(`${tries}`, () => api.invoke('utilities:getMarketSkill', marketId), work.version);
  const detail = answer?.value;
  // Undoes `marketIdOf` at the last slash: `a/b/c` gives the source `a/b` and, one character past
  // it, the skill `c`. It needs at least one slash, and a skill id that holds none.
  const source = marketId.slice(0, marketId.lastIndexOf('/'));
  const skillId = marketId.slice(source.length + 1);
  const isBusy = work.doing !== undefined;
  // Only puts the question; nothing is removed before the reader confirms and `run` is called.
  const remove = () =>
    asked.set({
      title: `Remove ${skillId}?`,
      text: `It goes from ${count(copies.length, 'place')}, with any changes that you made to it.`,
      confirm: 'Remove',
      run: () =>
        void work.run(`Removing ${skillId}`, () => api.invoke('utilities:uninstallMarketSkill', skillId, source)),
    });
  // Used by the dialog and by `replace` alike. `kept` is told inside the job, so a failed install
  // tells of no kept folder, and the notice is added before `work` counts the job as ended.
  const install = (request: SkillInstallRequest) =>
    void work.run(`Installing ${skillId}`, async () => {
      const { kept } = await api.invoke('utilities:installMarketSkill', request);
      work.tellKept(skillId, kept);
    });
  const replace = (result: SkillUpdateResult) =>
    asked.set({
      title: `Replace your version of ${skillId}?`,
      text: 'The text of the market takes its place. Yours is kept in a folder of its own.',
      confirm: 'Replace',
      run: () => install(requestFor(result, copies)),
    });
  // Install waits for an answer, not for a good one: after a failed read the button works, and the
  // dialog is told that the skill cannot be managed, since there is no text to go by.
  return (
    <Detail
      title={skillId}
      lead={detail?.description}
      actions={
        <>
          {copies.length > 0 && (
            <button type="button" className="quiet" disabled={isBusy} onClick={remove}>
              Remove…
            </button>
          )}
          <button
            type="button"
            className={copies.length > 0 ? 'plain' : 'primary'}
            disabled={isBusy || !answer}
            onClick={() => {
              // Makes the parent hold on to this skill. Without it a default choice could move to
              // another skill when the list changes, which would unmount this page and the form
              // with it.
              onInstall();
              setInstalling(true);
            }}
          >
            Install…
          </button>
        </>
      }
    >
      {!answer && <WorkingLine>Reading the skill’s page</WorkingLine>}
      {answer?.failure !== undefined && <FailedLine onRetry={() => setTries(tries + 1)}>{answer.failure}</FailedLine>}
      {detail && <Facts detail={detail} />}
      {copies.length > 0 && <DetailHeading title="Installed" />}
      {copies.map((copy) => (
        <Copy key={`${copy.manager} ${copy.path} ${copy.label} ${copy.folderName}`} copy={copy} />
      ))}
      {results.map(
        (result) =>
          result.detail && (
            <StateLine
              key={result.id}
              mark={result.outcome === 'failed' ? 'fail' : 'todo'}
              action={
                result.outcome === 'changed' && (
                  <button type="button" className="plain" disabled={isBusy} onClick={() => replace(result)}>
                    Replace it…
                  </button>
                )
              }
            >
              {result.detail}
            </StateLine>
          ),
      )}
      {detail?.unread !== undefined && (
        <FailedLine
          onRetry={() => setTries(tries + 1)}
        >{`What it tells an agent could not be read. ${detail.unread}`}</FailedLine>
      )}
      {detail && detail.audits.length > 0 && (
        <DetailHeading title="Security audits" fact="as the market reports them" />
      )}
      {detail?.audits.map(({ name, status }) => (
        <div key={name} className="record">
          <Mark name={AUDIT_LOOKS[status].mark} label={AUDIT_LOOKS[status].word} />
          <span className="cut">{name}</span>
          <span className="fact">{AUDIT_LOOKS[status].word}</span>
        </div>
      ))}
      {detail?.skillMarkdown && (
        <>
          <DetailHeading title="What it tells an agent" />
          <div className="market-document">
            <Markdown text={skillBody(detail.skillMarkdown)} />
          </div>
        </>
      )}
      {isInstalling && (
        <InstallSkillDialog
          skill={{ source, skillId }}
          canBeManaged={Boolean(detail?.skillMarkdown.trim())}
          unread={detail?.unread}
          onInstall={install}
          onClose={() => setInstalling(false)}
        />
      )}
    </Detail>
  );
}

/** To the same places as what the result tells of. */
function requestFor(
  { source, skillId, manager, scope, projectId }: SkillUpdateResult,
  copies: readonly SkillLocation[],
): SkillInstallRequest {
  // The `|| []` drops a copy from the result, as `flatMap` flattens an empty array to nothing.
  // Copies in harness `x`, in a project and in harness `y` give `['x', 'y']`.
  const harnessIds = copies.flatMap((copy) => (copy.scope === 'harness' && copy.harnessId) || []);
  return {
    source,
    skillId,
    manager,
    scope: INSTALL_SCOPES[scope],
    projectIds: projectId ? [projectId] : [],
    harnessIds: scope === 'harness' ? harnessIds : [],
  };
}

/**
 * Stars are left out only for `null`, so a skill with zero stars still says so. Without a
 * `repositoryUrl` the source itself is taken as the host of the link.
 */
function Facts({ detail }: { detail: SkillMarketDetail }) {
  const { source, repositoryUrl, installs, githubStars, firstSeen } = detail;
  return (
    <dl className="facts market-facts">
      <dt>From</dt>
      <dd>
        <a className="link" href={repositoryUrl ?? `https://${source}`} target="_blank" rel="noreferrer">
          {source}
        </a>
        {githubStars !== null && `, ${count(githubStars, 'star')}`}
      </dd>
      <dt>Installs</dt>
      <dd>
        {installs.toLocaleString('en')}
        {firstSeen && `, first seen ${firstSeen}`}
      </dd>
    </dl>
  );
}

function Copy({ copy: { label, manager, path } }: { copy: SkillLocation }) {
  return (
    <div className="record">
      <Mark name="done" label="Installed" />
      <span>{label}</span>
      <span className="cut fact" title={path}>
        {manager === 'tdl' ? `Managed by ${APP_NAME}` : `A folder in ${path}`}
      </span>
    </div>
  );
}
