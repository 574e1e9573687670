import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

interface SkillPluginPaths {
  cliSkillPluginPaths: string[];
  componentPluginPaths: string[];
  /** Those of the component plugins whose skills are listed as ordinary skills already. */
  ordinarySkillPluginPaths: string[];
}

type ListPaths = () => Partial<SkillPluginPaths> | Promise<Partial<SkillPluginPaths>>;

/** Collects the folders of plugins that are not installed by the user, but made by other features. */
export class SkillPluginSources {
  readonly #changes = new Emitter();
  readonly #listers = new Set<{ list: ListPaths }>();

  readonly onChanged = this.#changes.on;

  /** Announce a later change of the list by registering it again. */
  register(list: ListPaths): Dispose {
    const entry = { list };
    this.#listers.add(entry);
    this.#changes.emit();
    return () => {
      if (this.#listers.delete(entry)) this.#changes.emit();
    };
  }

  async list(): Promise<SkillPluginPaths> {
    const lists = await Promise.all(Array.from(this.#listers, async ({ list }) => list()));
    const collect = (name: keyof SkillPluginPaths): string[] =>
      lists.flatMap((paths) => paths[name] ?? []);
    return {
      cliSkillPluginPaths: collect('cliSkillPluginPaths'),
      componentPluginPaths: collect('componentPluginPaths'),
      ordinarySkillPluginPaths: collect('ordinarySkillPluginPaths'),
    };
  }
}
