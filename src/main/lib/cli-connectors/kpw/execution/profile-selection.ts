import { splitFlag, resolveKpwManagedGlobalFlagControl } from './global-flags.ts';
import { KpwProfilePrecheckError } from './profile-error.ts';

export interface KpwProfileSelection {
  /** The profile that the command names, if any. */
  selector?: string;
  /** The positions of the profile flags and of their values. */
  profileArgumentIndexes: number[];
  /** True if the command only explains itself. */
  preview: boolean;
}

/** Finds the profile that a command selects. Throws `KPW_PROFILE_ARGUMENT_UNRESOLVED` if its name is missing. */
export function parseKpwManagedProfile(args: readonly string[]): KpwProfileSelection {
  const indexes: number[] = [];
  const previews = new Map<string, boolean>();
  let selector = '';
  for (let index = 0; index < args.length && args[index] !== '--'; index++) {
    const word = args[index]!;
    const { name, value } = splitFlag(word);
    if (name !== '--profile') {
      const control = resolveKpwManagedGlobalFlagControl(word, args[index + 1]);
      if (control?.preview) previews.set(control.preview.name, control.preview.enabled);
      if (control?.takesValue) index += 1;
      continue;
    }
    indexes.push(index);
    if (value === undefined) {
      const next = args[index + 1];
      if (next === undefined) {
        const code = 'KPW_PROFILE_ARGUMENT_UNRESOLVED';
        throw new KpwProfilePrecheckError(code, 'profile_value_missing');
      }
      index += 1;
      indexes.push(index);
      selector = next.trim();
    } else {
      selector = value.trim();
    }
    // A shell splits "Acme, Ann" into two words.
    for (
      let next = args[index + 1]?.trim();
      selector.endsWith(',');
      next = args[index + 1]?.trim()
    ) {
      if (!next || next.startsWith('-')) break;
      index += 1;
      indexes.push(index);
      selector += next;
    }
  }
  const preview = Array.from(previews.values()).includes(true);
  return { ...(selector && { selector }), profileArgumentIndexes: indexes, preview };
}
