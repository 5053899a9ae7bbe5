import {
  insertCompletionText,
  pickedCompletion,
  type Completion,
  type CompletionContext,
  type CompletionInfo,
  type CompletionResult,
} from '@codemirror/autocomplete';
import { EditorSelection } from '@codemirror/state';
import type { IdeAnswer, IdeCompletion } from '../../lib/types/ide.ts';
import { positionIn, type TextSince } from './text-since.ts';

/** A character behind which most languages have something to offer. */
const TRIGGER = /[.:<"'`/@#$>-]$/;
const GOES_ON = /^[\w$-]*$/;

export interface CompletionAsker {
  /** Undefined when there is nobody to ask. */
  ask(at: {
    line: number;
    character: number;
    triggerKind: number;
    triggerCharacter?: string;
  }): Promise<{ answer: IdeAnswer; since: TextSince } | undefined>;
  resolve(item: IdeCompletion): Promise<{ item: IdeCompletion; since: TextSince } | undefined>;
  /** Shows what an item does, beside the list. */
  draw(text: string): CompletionInfo;
}

export async function completeAt(asker: CompletionAsker, context: CompletionContext): Promise<CompletionResult | null> {
  const { state, pos, explicit } = context;
  const { from: start, text } = state.doc.lineAt(pos);
  const before = text.slice(0, pos - start);
  const word = /[\w$]*$/.exec(before)?.[0] ?? '';
  const trigger = word ? undefined : TRIGGER.exec(before)?.[0];
  if (!explicit && !word && !trigger) return null;
  const asked = await asker.ask({
    ...positionIn(state.doc, pos),
    triggerKind: trigger && !explicit ? 2 : 1,
    ...(trigger && !explicit && { triggerCharacter: trigger }),
  });
  const items = asked?.answer.completions ?? [];
  if (!asked || context.aborted || items.length === 0) return null;
  const { since } = asked;
  const startOf = ({ textEdit }: IdeCompletion): number =>
    textEdit ? since.offsetThen(textEdit.range.start) : pos - word.length;
  const from = Math.min(pos, startOf(items[0] ?? { label: '', serverId: '' }));
  return {
    from,
    options: items.map((item, index) => {
      const own = startOf(item);
      const name = item.filterText ?? item.label;
      // All are matched from one place on, whatever each of them replaces.
      const replaced = own < from ? state.sliceDoc(own, from) : '';
      return optionOf(asker, since, item, {
        label: replaced && name.startsWith(replaced) ? name.slice(replaced.length) : state.sliceDoc(from, own) + name,
        // As the servers have sorted them.
        sortText: String(index).padStart(4, '0'),
      });
    }),
    ...(!asked.answer.isIncomplete && { validFor: GOES_ON }),
  };
}

function optionOf(
  asker: CompletionAsker,
  since: TextSince,
  item: IdeCompletion,
  given: Pick<Completion, 'label' | 'sortText'>,
): Completion {
  let resolving: ReturnType<CompletionAsker['resolve']> | undefined;
  const resolve = () => (resolving ??= asker.resolve(item));
  const detail = item.labelDetail ?? item.detail?.split('\n')[0];
  return {
    ...given,
    displayLabel: item.label,
    ...(detail && { detail }),
    ...(item.tags?.includes(1) && { type: 'deprecated' }),
    ...(item.commitCharacters && { commitCharacters: item.commitCharacters }),
    info: async () => {
      const { item: whole = item } = (await resolve()) ?? {};
      return asker.draw([codeOf(whole.detail), whole.documentation].filter(Boolean).join('\n\n'));
    },
    apply: (view, completion, from, to) => {
      const { textEdit, insertText = item.label, additionalTextEdits } = item;
      const { state } = view;
      const start = textEdit ? since.offsetNow(textEdit.range.start) : from;
      // An edit may reach behind the cursor.
      const end = textEdit ? Math.max(to, since.offsetNow(textEdit.range.end, 1)) : to;
      const text = (textEdit?.newText ?? insertText).replace(/\r?\n/g, state.lineBreak);
      // Asked before the word stands there: the server knows the text without it.
      const further = additionalTextEdits ? undefined : resolve();
      view.dispatch(
        { ...insertCompletionText(state, text, start, end), annotations: pickedCompletion.of(completion) },
        ...(additionalTextEdits ? [{ changes: since.edits(additionalTextEdits) }] : []),
      );
      if (item.behindCaret) {
        const cursors = view.state.selection.ranges.map(({ head }) =>
          EditorSelection.cursor(head - (item.behindCaret ?? 0)),
        );
        view.dispatch({ selection: EditorSelection.create(cursors) });
      }
      void further?.then((resolved) => {
        const edits = resolved?.item.additionalTextEdits;
        if (edits && view.dom.isConnected) view.dispatch({ changes: resolved.since.edits(edits) });
      });
    },
  };
}

const codeOf = (detail: string | undefined): string => (detail ? `\`\`\`\n${detail}\n\`\`\`` : '');
