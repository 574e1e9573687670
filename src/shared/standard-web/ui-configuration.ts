import { isRecord } from '../json.ts';

export const standardWebPermissions = [
  'clipboardWrite',
  'geolocation',
  'camera',
  'microphone',
] as const;

export type StandardWebPermission = (typeof standardWebPermissions)[number];

/** What an app's page may use. */
export interface StandardWebUi {
  readonly permissions?: Readonly<Partial<Record<StandardWebPermission, object>>>;
}

/** Checks and freezes the UI configuration of a manifest. Throws for anything that it does not know. */
export function admitStandardWebUi(config: unknown): StandardWebUi | undefined {
  if (config === undefined) return undefined;
  if (!isRecord(config) || Object.keys(config).some((key) => key !== 'permissions')) {
    throw new Error('Unsupported Standard Web UI configuration');
  }
  const { permissions } = config;
  if (permissions === undefined) return Object.freeze({});
  if (!isRecord(permissions)) throw new Error('Invalid Standard Web UI permissions');
  const granted = Object.entries(permissions).map(([name, value]) => {
    const isKnown = standardWebPermissions.some((known) => known === name);
    if (!isKnown || !isRecord(value) || Object.keys(value).length > 0) {
      throw new Error('Unsupported Standard Web UI permission');
    }
    return [name, Object.freeze({})];
  });
  return Object.freeze({ permissions: Object.freeze(Object.fromEntries(granted)) });
}
