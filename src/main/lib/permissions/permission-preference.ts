import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { Secrets } from '#platform/shell/api.ts';
import {
  type PermissionMode,
  type PermissionModeState,
  permissionModeSchema,
} from '#shared/chat-session/permission-mode.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  secrets: () => Pick<Secrets, 'encrypt' | 'decrypt'>;
  log: CategoryLogger;
}

export type PreferredPermissionMode = Pick<PermissionModeState, 'mode' | 'source'>;

const settingKey = '__permissionMode';
const defaultPreference: PreferredPermissionMode = { mode: 'request_approval', source: 'default' };

/**
 * The permission mode that the user has chosen. It is sealed and read once, because commands of the agent
 * can write to the database, and none of them may give the agent more rights.
 */
export class PermissionPreference {
  readonly #deps: Deps;
  #value: PreferredPermissionMode | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getPermissionModePreference(): PreferredPermissionMode {
    this.#value ??= this.#read() ?? defaultPreference;
    return this.#value;
  }

  setPermissionModePreference(preferred: PreferredPermissionMode): void {
    const sealed = Buffer.from(this.#deps.secrets().encrypt(sealedText(preferred)));
    writeStoredSetting(settingKey, sealed.toString('base64'));
    this.#value = preferred;
  }

  #read(): PreferredPermissionMode | undefined {
    const stored = readStoredSetting(settingKey);
    if (typeof stored !== 'string') return undefined;
    try {
      const text = this.#deps.secrets().decrypt(Buffer.from(stored, 'base64'));
      return permissionModeSchema.options
        .flatMap((mode: PermissionMode): PreferredPermissionMode[] => [
          { mode, source: 'user' },
          { mode, source: 'system' },
        ])
        .find((preferred) => sealedText(preferred) === text);
    } catch (error) {
      // Asking is always safe.
      const facts = { error: errorMessage(error) };
      this.#deps.log.warn('The chosen permission mode cannot be read', facts);
      return undefined;
    }
  }
}

/** Nothing else that we have sealed can take its place. */
function sealedText({ mode, source }: PreferredPermissionMode): string {
  return [settingKey, mode, ...(source === 'user' ? [] : [source])].join(':');
}
