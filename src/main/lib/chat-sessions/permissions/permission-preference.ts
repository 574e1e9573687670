import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { Secrets } from '#platform/shell/api.ts';
import { type PermissionMode, permissionModeSchema } from '#shared/chat-session/permission-mode.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Parts {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  log: CategoryLogger;
}

const settingKey = '__permissionMode';

/**
 * The permission mode that the user has chosen. It is sealed and read once, because commands of the agent
 * can write to the database, and none of them may give the agent more rights.
 */
export class PermissionPreference {
  readonly #parts: Parts;
  #value: { mode: PermissionMode | undefined } | undefined;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  get(): PermissionMode | undefined {
    this.#value ??= { mode: this.#read() };
    return this.#value.mode;
  }

  set(mode: PermissionMode): void {
    const sealed = Buffer.from(this.#parts.secrets().encrypt(sealedText(mode)));
    writeStoredSetting(settingKey, sealed.toString('base64'));
    this.#value = { mode };
  }

  #read(): PermissionMode | undefined {
    const stored = readStoredSetting(settingKey);
    if (typeof stored !== 'string') return undefined;
    try {
      const text = this.#parts.secrets().decrypt(Buffer.from(stored, 'base64'));
      return permissionModeSchema.options.find((mode) => sealedText(mode) === text);
    } catch (error) {
      // Asking is always safe.
      const facts = { error: errorMessage(error) };
      this.#parts.log.warn('The chosen permission mode cannot be read', facts);
      return undefined;
    }
  }
}

/** Nothing else that we have sealed can take its place. */
function sealedText(mode: PermissionMode): string {
  return `${settingKey}:${mode}`;
}
