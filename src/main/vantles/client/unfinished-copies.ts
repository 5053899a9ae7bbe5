import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { INSTANCE_OWNER_ID } from '../../base/process-ownership.ts';
import { isInstanceAlive } from '../../base/temporary-paths.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

/** A copy between machines that may hold only a part. */
export interface UnfinishedCopy {
  vantleId: string;
  root: string;
  /** An entry of the folder that nobody uses yet; empty where the whole folder is the copy. */
  path: string;
}

interface Noted extends UnfinishedCopy {
  owner: string;
}

/** Copies under way, and what broken ones have left. It lies on the disk, since the app may end in the middle of one. */
export class UnfinishedCopies {
  readonly #store: JsonStore<Noted[]>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'vantles/unfinished-copies.json',
      parse: (value) => (Array.isArray(value) ? value.filter(isNoted) : []),
      empty: () => [],
      damaged: 'aside',
    });
  }

  /** Of this instance, and of those that are gone. */
  async list(): Promise<UnfinishedCopy[]> {
    const copies = await this.#store.read();
    return copies.filter(({ owner }) => owner === INSTANCE_OWNER_ID || !isInstanceAlive(owner));
  }

  /** What the end of the app has cut short. */
  async cutShort(): Promise<UnfinishedCopy[]> {
    return (await this.#store.read()).filter(({ owner }) => !isInstanceAlive(owner));
  }

  /** Never rejects: without its note, a copy is only not known to the next start. */
  begin({ vantleId, root, path }: UnfinishedCopy): Promise<void> {
    return this.#change((copies) => [...copies, { vantleId, root, path, owner: INSTANCE_OWNER_ID }]);
  }

  /** It is whole, or gone. Never rejects. */
  end({ vantleId, root, path }: UnfinishedCopy): Promise<void> {
    const isIt = (copy: Noted) => copy.vantleId === vantleId && copy.root === root && copy.path === path;
    return this.#change((copies) => copies.filter((copy) => !isIt(copy)));
  }

  async #change(change: (copies: Noted[]) => Noted[]): Promise<void> {
    await this.#store
      .update(change)
      .catch((error: unknown) => Logger.error('A copy between machines could not be noted:', error));
  }
}

function isNoted(value: unknown): value is Noted {
  return isRecord(value) && ['vantleId', 'root', 'path', 'owner'].every((field) => typeof value[field] === 'string');
}
