import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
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

const sealedModeSetting = defineSetting({
  key: '__permissionMode',
  schema: z.string().optional(),
  default: undefined,
  scope: 'device',
});
const defaultPreference: PreferredPermissionMode = { mode: 'request_approval', source: 'default' };

/**
 * Stores the user's permission mode. The value is encrypted and read only once, because the agent's commands can
 * write to the database and must not be able to raise its rights.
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
    setSetting(sealedModeSetting, sealed.toString('base64'));
    this.#value = preferred;
  }

  #read(): PreferredPermissionMode | undefined {
    const stored = getSetting(sealedModeSetting, { throwOnError: true });
    if (stored === undefined) return undefined;
    try {
      const text = this.#deps.secrets().decrypt(Buffer.from(stored, 'base64'));
      return permissionModeSchema.options
        .flatMap((mode: PermissionMode): PreferredPermissionMode[] => [
          { mode, source: 'user' },
          { mode, source: 'system' },
        ])
        .find((preferred) => sealedText(preferred) === text);
    } catch (error) {
      // The default mode asks for approval, so falling back to it is safe.
      const fields = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to read the permission mode', fields);
      return undefined;
    }
  }
}

/** Includes the setting's key, so that no other encrypted value can be substituted. */
function sealedText({ mode, source }: PreferredPermissionMode): string {
  return [sealedModeSetting.key, mode, ...(source === 'user' ? [] : [source])].join(':');
}
