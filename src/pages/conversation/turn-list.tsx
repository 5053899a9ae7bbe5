import { ArrowDown } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { Virtualizer, type CustomItemComponentProps } from 'virtua';
import { directoryAt } from '../../lib/workspace/former-directories.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { workedElsewhere } from '../changes/changes-elsewhere.tsx';
import { changesByTurn } from '../changes/changes-of-turns.ts';
import { Card } from '../cards/card.tsx';
import { useRailOver } from '../cards/use-rail-over.ts';
import type { WaitingCard } from '../state/cards.ts';
import type { Conversation } from '../state/conversation.ts';
import { ChangedBefore } from '../changes/turn-changes.tsx';
import type { Changes } from '../changes/changes.ts';
import { useStore } from '../state/store.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { StretchView } from './turn-view.tsx';
import type { Stretch, Turn } from './turns.ts';
import { useReadingPlace } from './use-reading-place.ts';
import { Slot } from '../ui/slot.tsx';
import { isAtWork } from '../state/threads.ts';

/** A guess for what has not been in view: a low one would draw much of it for nothing. */
const USUAL_HEIGHT = 500;
/** So much is drawn above and below what is in view, once that stands. */
const AHEAD = 800;
const SETTLED_MS = 500;

interface Props {
  turns: readonly Turn[];
  /** The one that the agent is at, or was last. */
  current: Turn | undefined;
  thread: Thread;
  conversation: Conversation;
  changes: Changes;
  cards: readonly WaitingCard[];
  /** An item of the current turn that stands below the conversation. */
  toldBelow: string | undefined;
  hasOlder: boolean;
  hasNewer: boolean;
  grewAtStart: boolean;
  leftAt: number | null;
}

export interface Row {
  turn: Turn;
  stretch: Stretch;
  /** The question of the turn stands above it. */
  opens: boolean;
  ends: boolean;
}

export function TurnList({
  turns,
  current,
  thread,
  conversation,
  changes,
  cards,
  toldBelow,
  hasOlder,
  hasNewer,
  grewAtStart,
  leftAt,
}: Props) {
  const rows = useMemo(
    () =>
      turns.flatMap((turn) =>
        turn.stretches.map((stretch, index): Row => ({
          turn,
          stretch,
          opens: index === 0,
          ends: index === turn.stretches.length - 1,
        })),
      ),
    [turns],
  );
  const { scroller, list, isAway, handlers } = useReadingPlace(conversation, rows, { hasOlder, hasNewer });
  const [settled, setSettled] = useState(false);
  useEffect(() => {
    const idle = requestIdleCallback(() => setSettled(true), { timeout: SETTLED_MS });
    return () => cancelIdleCallback(idle);
  }, []);

  const [oldest] = turns;
  const shownFrom = oldest?.ask?.message.createdAt ?? oldest?.items[0]?.time;
  useEffect(() => {
    if (shownFrom !== undefined) void changes.readBackTo(shownFrom);
  }, [changes, shownFrom]);
  const changed = useStore(changes.turns);
  const prompts = useStore(changes.prompts);
  const { below, before } = useMemo(() => changesByTurn(turns, changed ?? [], prompts), [turns, changed, prompts]);
  const elsewhere = useMemo(
    () =>
      new Set([
        ...cards.flatMap((card) => (card.kind === 'permission' && card.request.tool ? [card.request.tool.callID] : [])),
        ...(toldBelow === undefined ? [] : [toldBelow]),
      ]),
    [cards, toldBelow],
  );

  const newest = hasNewer ? undefined : turns.at(-1);
  const unseen = newest && leftAt !== null ? firstUnseen(newest, leftAt) : undefined;
  const last = rows.length - 1;
  // A rail that lies over the conversation would leave the answers of a card in view, and hide what they are about.
  const isOnRail = useRailOver() && cards.length > 0 && needOf(thread) === 'answer';
  const end = useMemo(
    () => (
      <>
        <Slot name="Offers" props={{ thread }} />
        {isOnRail ? (
          <p className="fact asked-aside">Asked at the right</p>
        ) : (
          cards.map((card, at) => <Card key={card.id} card={card} thread={thread} focus={at === 0} />)
        )}
      </>
    ),
    [cards, thread, isOnRail],
  );
  return (
    <ChangedBefore value={before}>
      <div ref={scroller} className="scroll" {...handlers} role="region" aria-label="Conversation" tabIndex={0}>
        <Virtualizer
          ref={list}
          scrollRef={scroller}
          itemSize={USUAL_HEIGHT}
          bufferSize={settled ? AHEAD : 0}
          shift={grewAtStart}
          keepMounted={last >= 0 ? [last] : []}
          item={Line}
          data={rows}
        >
          {({ turn, stretch, opens, ends }, index) => (
            <StretchView
              key={stretch.id}
              stretch={stretch}
              ask={turn.ask}
              opened={opens ? turn : undefined}
              ended={ends && turn.items.length > 0 && !(isAtWork(thread) && turn === current) ? turn : undefined}
              goesOn={!ends}
              first={index === 0}
              folder={directoryAt(thread, turn.ask?.message.createdAt ?? turn.items[0]?.time ?? Infinity)}
              changes={changes}
              changed={ends ? below.get(turn.id) : undefined}
              elsewhere={ends && changed !== null && workedElsewhere(thread, turn, prompts)}
              running={isAtWork(thread) && !hasNewer && turn === current}
              shownElsewhere={turn === current ? elsewhere : undefined}
              leftAt={stretch === unseen ? leftAt : null}
            >
              {!hasNewer && index === last && end}
            </StretchView>
          )}
        </Virtualizer>
        {!turns.length && (
          <div>
            <div className="col">{end}</div>
          </div>
        )}
      </div>
      {isAway && !hasNewer && (
        <div className="to-end">
          <IconButton label="Go to the end" icon={ArrowDown} onClick={() => void conversation.goToEnd()} />
        </div>
      )}
    </ChangedBefore>
  );
}

/** The question that was scrolled past hangs over the next line, so each line is drawn above the one below it. */
function Line({ style, index, children, ref }: CustomItemComponentProps) {
  return (
    <div ref={ref} data-line={index} style={{ ...style, zIndex: 100_000 - index }}>
      {children}
    </div>
  );
}

/** The stretch in which the reader's last look ended; none when everything in the turn is new, or nothing. */
function firstUnseen(turn: Turn, leftAt: number): Stretch | undefined {
  if (turn.items.every((item) => item.time > leftAt)) return undefined;
  return turn.stretches.find((stretch) => stretch.items.some((item) => item.time > leftAt));
}
