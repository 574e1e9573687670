import { readSkillStamp } from './source-catalogue.ts';
import type { SkillStamp } from './skill-stamps.ts';

interface Deps {
  getStamps: () => ReadonlyMap<string, SkillStamp> | undefined;
  setStamps: (stamps: ReadonlyMap<string, SkillStamp>) => void;
  /** Called if the skill's content has changed. */
  onChanged: (relativePath: string) => void;
}

/** Finds out whether an event on a skill's document is a real change, and not just a rewrite with the same content. */
export class SkillChecks {
  readonly #deps: Deps;
  readonly #pending = new Map<string, Promise<void>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get pending(): readonly Promise<void>[] {
    return [...this.#pending.values()];
  }

  /** The results of the running checks are dropped. */
  cancel(): void {
    this.#pending.clear();
  }

  start(descriptorPath: string, relativePath: string): Promise<void> {
    const isCurrent = (): boolean => this.#pending.get(descriptorPath) === check;
    const run = async (): Promise<void> => {
      try {
        await this.checkSkillSourceEvent(descriptorPath, relativePath, isCurrent);
      } catch {
        // The document cannot be read now, so the next turn has to look again.
        if (isCurrent()) this.#deps.onChanged(relativePath);
      }
      if (isCurrent()) this.#pending.delete(descriptorPath);
    };
    // `run` must not compare itself with the map before it is in there.
    const check: Promise<void> = Promise.resolve().then(run);
    this.#pending.set(descriptorPath, check);
    return check;
  }

  /** Compares a skill's document with its stamp. Returns false if `isCurrent` does so meanwhile. */
  async checkSkillSourceEvent(
    descriptorPath: string,
    relativePath: string,
    isCurrent: () => boolean,
  ): Promise<boolean> {
    const { getStamps, setStamps, onChanged } = this.#deps;
    const known = getStamps()?.get(descriptorPath);
    if (!known) return true;
    const stamp = await readSkillStamp(descriptorPath, { known, force: true });
    const stamps = getStamps();
    if (!isCurrent() || !stamps) return false;
    const changed = new Map(stamps);
    if (stamp) changed.set(descriptorPath, stamp);
    else changed.delete(descriptorPath);
    setStamps(changed);
    if (stamp?.effective !== known.effective) onChanged(relativePath);
    return true;
  }
}
