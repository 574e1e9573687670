import { readRootIdentity, type RootIdentity } from './source-catalogue.ts';

const delayMs = 500;

/** Notices when the watched folder has been replaced by another one of the same name. */
export class RootIdentityCheck {
  readonly #onFailure: (error: unknown) => void;
  #known: { root: string; identity: RootIdentity } | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(onFailure: (error: unknown) => void) {
    this.#onFailure = onFailure;
  }

  async record(root: string, isCurrent: () => boolean): Promise<void> {
    const identity = await readRootIdentity(root);
    if (isCurrent()) this.#known = { root, identity };
  }

  forget(): void {
    this.#known = undefined;
    this.cancel();
  }

  cancel(): void {
    clearTimeout(this.#timer);
  }

  /** Schedules one check, however often it is called meanwhile. */
  schedule(isCurrent: () => boolean): void {
    const known = this.#known;
    if (!known || !isCurrent()) return;
    this.cancel();
    const check = async (): Promise<void> => {
      try {
        const { device, inode } = await readRootIdentity(known.root);
        const isSame = device === known.identity.device && inode === known.identity.inode;
        if (!isSame) throw new Error('Plugin Runtime source root was replaced');
      } catch (error) {
        if (isCurrent()) this.#onFailure(error);
      }
    };
    this.#timer = setTimeout(() => void check(), delayMs).unref();
  }
}
