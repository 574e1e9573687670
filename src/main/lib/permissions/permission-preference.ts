import * as z from 'zod';
import { captureLocalIdentityScope, findIdentityScope } from '#main/auth/identity/scope.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import type { Secrets } from '#platform/shell/api.ts';
import {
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
  scope: 'identity',
  formerScope: 'device',
});
const defaultPreference: PreferredPermissionMode = { mode: 'request_approval', source: 'default' };

/**
 * Stores the permission mode of each identity. The value is encrypted and read only once, because the agent's commands
 * can write to the database and must not be able to raise its rights.
 */
export class PermissionPreference {
  readonly #deps: Deps;
  readonly #values = new Map<string, PreferredPermissionMode>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getPermissionModePreference(): PreferredPermissionMode {
    const identityKey = findIdentityScope()?.identityKey;
    if (!identityKey) return defaultPreference;
    const known = this.#values.get(identityKey);
    if (known) return known;
    const stored = this.#read(identityKey);
    this.#values.set(identityKey, stored ?? defaultPreference);
    return stored ?? defaultPreference;
  }

  setPermissionModePreference(preferred: PreferredPermissionMode): void {
    const { identityKey } = findIdentityScope() ?? captureLocalIdentityScope();
    const sealed = Buffer.from(this.#deps.secrets().encrypt(sealedText(preferred, identityKey)));
    setSetting(sealedModeSetting, sealed.toString('base64'));
    this.#values.set(identityKey, preferred);
  }

  #read(identityKey: string): PreferredPermissionMode | undefined {
    const stored = getSetting(sealedModeSetting, { throwOnError: true });
    if (stored === undefined) return undefined;
    try {
      const text = this.#deps.secrets().decrypt(Buffer.from(stored, 'base64'));
      const options = permissionModeSchema.options.flatMap((mode): PreferredPermissionMode[] => [
        { mode, source: 'user' },
        { mode, source: 'system' },
      ]);
      const former = options.find((preferred) => formerSealedText(preferred) === text);
      // Otherwise another identity could be given this value.
      if (former) this.setPermissionModePreference(former);
      return former ?? options.find((preferred) => sealedText(preferred, identityKey) === text);
    } catch (error) {
      // The default mode asks for approval, so falling back to it is safe.
      const fields = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to read the permission mode', fields);
      return undefined;
    }
  }
}

/** Includes the setting's key and the identity, so that no other encrypted value can be substituted. */
function sealedText({ mode, source }: PreferredPermissionMode, identityKey: string): string {
  return JSON.stringify([sealedModeSetting.key, identityKey, mode, source]);
}

/** What earlier versions encrypted, which had one mode for the device. */
function formerSealedText({ mode, source }: PreferredPermissionMode): string {
  return [sealedModeSetting.key, mode, ...(source === 'user' ? [] : [source])].join(':');
}
