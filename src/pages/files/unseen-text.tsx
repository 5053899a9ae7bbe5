import { someOf } from '../scopes/scope-facts.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { EditedFiles } from './edited-files.ts';

interface Props {
  files: EditedFiles;
  /** Who reads the files as they were saved last. */
  reader: string;
  /** The id of the sentence, for a field that is described by it. */
  id?: string;
  /** Not in view as long as nobody has asked anything. Whoever hears the window knows it before. */
  hidden?: boolean;
}

/** Whoever asks about words that only the editor has must know that they are not found. */
export function UnseenText({ files, reader, id, hidden }: Props) {
  const { navigation } = useWorkspace();
  const unsaved = useSelected(files.all, () => someOf(files.unsaved()));
  if (!unsaved) return null;
  const save = async () => {
    const hasGoneOn = navigation.watch();
    await files.saveAll();
    // What met another text on the disk is shown with both, but nobody's words go into a file that comes up under them.
    if (files.unsaved().length > 0 && !hasGoneOn()) navigation.openDock('files');
  };
  const sentence = `${reader} does not see what you have not saved in ${unsaved}.`;
  return (
    <p className="fact unseen" hidden={hidden}>
      <span id={id} className="cut" title={sentence}>
        {sentence}
      </span>
      <button type="button" className="quiet small" onClick={() => void save()}>
        Save it
      </button>
    </p>
  );
}
