import { useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { Virtualizer, type VirtualizerHandle } from 'virtua';
import { isThreadBusyStatus } from '../../lib/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { changesByTurn } from '../changes/changes-of-turns.ts';
import { Card } from '../cards/card.tsx';
import type { WaitingCard } from '../state/cards.ts';
import type { Conversation } from '../state/conversation.ts';
import type { Changes } from '../state/changes.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { TurnView } from './turn-view.tsx';
import type { Turn } from './turns.ts';
import { useJumps } from './use-jumps.ts';

/** This close to the end counts as reading along. */
const NEAR_END = 24;
/** A guess for turns that have not been in view: a low one would draw many of them for nothing. */
const TURN_HEIGHT = 500;
/** A scroll this soon after a wheel or a key was meant. */
const TOUCH_MS = 500;
/** Older turns are fetched before the reader reaches the first one. */
const NEAR_START = 800;

interface Props {
  turns: readonly Turn[];
  thread: Thread;
  conversation: Conversation;
  changes: Changes;
  cards: readonly WaitingCard[];
  hasOlder: boolean;
  grewAtStart: boolean;
  leftAt: number | null;
}

export function TurnList({ turns, thread, conversation, changes, cards, hasOlder, grewAtStart, leftAt }: Props) {
  const { notices } = useWorkspace();
  const scroller = useRef<HTMLDivElement>(null);
  const follows = useRef(true);
  const list = useRef<VirtualizerHandle>(null);
  const loading = useRef(false);
  const touchedAt = useRef(0);
  const held = useRef(false);
  const touch = () => { touchedAt.current = Date.now(); };
  const hold = () => {
    held.current = true;
    addEventListener('pointerup', () => { held.current = false; touch(); }, { once: true });
  };

  // The end stays in view while the reader is there; whoever scrolled away is left alone.
  useEffect(() => {
    const element = scroller.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    const toEnd = () => { if (follows.current) element.scrollTop = element.scrollHeight; };
    const observer = new ResizeObserver(toEnd);
    observer.observe(content);
    observer.observe(element);
    toEnd();
    return () => observer.disconnect();
  }, []);

  // What was just written is in view in the frame that first shows it; the observer above hears of it a frame later.
  useLayoutEffect(() => {
    if (follows.current && scroller.current) scroller.current.scrollTop = scroller.current.scrollHeight;
  }, [turns]);

  const lastAsk = turns.at(-1)?.ask?.message.id;
  useEffect(() => {
    follows.current = true;
    if (scroller.current) scroller.current.scrollTop = scroller.current.scrollHeight;
  }, [lastAsk]);

  useJumps(conversation, turns, list, () => { follows.current = false; });

  const onScroll = () => {
    const element = scroller.current;
    if (!element) return;
    const atEnd = element.scrollHeight - element.scrollTop - element.clientHeight < NEAR_END;
    // Turns that get their true height move the content too; only a hand on it says that the reader goes elsewhere.
    if (atEnd || held.current || Date.now() - touchedAt.current < TOUCH_MS) follows.current = atEnd;
    if (element.scrollTop > NEAR_START || !hasOlder || loading.current) return;
    loading.current = true;
    void notices.attempt(() => conversation.readOlder()).finally(() => { loading.current = false; });
  };

  const changed = useStore(changes.turns);
  const prompts = useStore(changes.prompts);
  const changedBy = useMemo(() => changesByTurn(turns, changed ?? [], prompts), [turns, changed, prompts]);
  const asked = useMemo(() => new Set(cards.flatMap(card => (card.kind === 'permission' && card.request.tool ? [card.request.tool.callID] : []))), [cards]);

  const busy = isThreadBusyStatus(thread.status);
  const last = turns.length - 1;
  return (
    <div ref={scroller} className="scroll" onScroll={onScroll} onWheel={touch} onKeyDown={touch} onTouchMove={touch} onPointerDown={hold} role="region" aria-label="Conversation" tabIndex={0}>
      <Virtualizer ref={list} scrollRef={scroller} itemSize={TURN_HEIGHT} shift={grewAtStart} keepMounted={last >= 0 ? [last] : []}>
        {turns.map((turn, index) => (
          <TurnView key={turn.id} turn={turn} first={index === 0} folder={thread.workingDirectory} changes={changes} changed={changedBy.get(turn.id)}
            running={busy && index === last} asked={index === last ? asked : undefined} leftAt={index === last ? leftAt : null}>
            {index === last && cards.length > 0 && cards.map((card, at) => <Card key={card.id} card={card} thread={thread} focus={at === 0} />)}
          </TurnView>
        ))}
      </Virtualizer>
      {!turns.length && <div><div className="col">{cards.map((card, at) => <Card key={card.id} card={card} thread={thread} focus={at === 0} />)}</div></div>}
    </div>
  );
}
