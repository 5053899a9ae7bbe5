/*
 * Asks for a store address and installs what it names. A wish held per workspace opens the dialog:
 * askForStoreAddress sets it, InstallDialog shows the form while it is there, and closing sets it
 * back to null.
 */
import { useState } from 'react';
import { webstoreExtensionIdFromInput } from '../../lib/browser/browser-webstore.ts';
import type { BrowserJar } from '../../lib/types/browser/browser.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { extensionNewsOf, progressText } from './extension-news.ts';

interface Wish {
  /** Where it is to run; else in the global browser. */
  jar: BrowserJar | undefined;
}

const wishOf = perWorkspace(() => new Store<Wish | null>(null));

/**
 * Even without a jar the wish is an object, so the dialog opens.
 */
export const askForStoreAddress = (workspace: Workspace, jar?: BrowserJar): void => wishOf(workspace).set({ jar });

export function InstallDialog() {
  const workspace = useWorkspace();
  const wish = useStore(wishOf(workspace));
  // The form is mounted only while there is a wish, so each opening starts with an empty address.
  return wish && <StoreAddress wish={wish} onClose={() => wishOf(workspace).set(null)} />;
}

function StoreAddress({ wish, onClose }: { wish: Wish; onClose: () => void }) {
  const workspace = useWorkspace();
  const [address, setAddress] = useState('');
  const news = extensionNewsOf(workspace);
  const id = webstoreExtensionIdFromInput(address);
  // Without the null check, an empty field would match a folder install, as both ids are null.
  const progress = useStore(news.installs).find(({ webstoreId }) => webstoreId !== null && webstoreId === id);
  // Uses add rather than install, so that a failure rejects and reaches the form.
  return (
    <FormDialog
      title="Install from the Chrome Web Store"
      confirm="Install"
      ready={id !== null}
      onSubmit={() => news.add('webstore', address, wish.jar)}
      onClose={onClose}
    >
      <TextLine
        label="Address or ID"
        autoFocus
        placeholder="https://chromewebstore.google.com/detail/…"
        value={address}
        onChange={setAddress}
      />
      {address.trim() !== '' && id === null && (
        <StateLine mark="todo">Copy the whole address of the extension’s page in the store, or its ID.</StateLine>
      )}
      {progress && <StateLine mark="run">{progressText(progress)}</StateLine>}
    </FormDialog>
  );
}
