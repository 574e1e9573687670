import {
  appPermissions,
  type ApplicationKind,
  type AppTrustLevel,
  isExposedTo,
  legacyChatPermissions,
} from '#shared/apps/permissions.ts';
import type { AppSurfaceSize } from '#shared/apps/manifest.ts';
import {
  AppStructureError,
  requireIdentifier,
  requireRecord,
  requireRecordOf,
} from '#shared/apps/structure.ts';

const maxPermissions = 256;
const maxProviders = 64;
const maxTopicLength = 128;
const maxSurfacePixels = 4096;

/** Returns the permissions that a manifest asks for. Throws if one of them is not available to the package. */
export function normalizeApplicationPermissions(
  permissions: unknown,
  trustLevel: AppTrustLevel = 'public',
  applicationKind: ApplicationKind = 'nuvikwork-app',
  admitLegacyChat = false,
): readonly string[] {
  if (permissions === undefined) return Object.freeze([]);
  if (!Array.isArray(permissions)) throw new AppStructureError('permissions must be an array');
  if (permissions.length > maxPermissions) {
    throw new AppStructureError(`permissions must contain at most ${maxPermissions} entries`);
  }
  const names: readonly unknown[] = permissions;
  if (new Set(names).size < names.length) {
    throw new AppStructureError('permissions must not contain duplicates');
  }
  const isAdmitted = (name: unknown): name is string => {
    if (typeof name !== 'string') return false;
    if (admitLegacyChat && legacyChatPermissions.includes(name)) return true;
    const permission = Object.hasOwn(appPermissions, name) ? appPermissions[name] : undefined;
    if (!permission?.applicationKinds.includes(applicationKind)) return false;
    return isExposedTo(trustLevel, permission.exposure);
  };
  const admitted = names.map((name) => {
    if (isAdmitted(name)) return name;
    const text = typeof name === 'string' ? name : JSON.stringify(name);
    throw new AppStructureError(`Unsupported application permission: ${text}`);
  });
  return Object.freeze(admitted);
}

/** Returns the providers of a manifest's `capabilities.hostBridge`, sorted. */
export function normalizeHostBridgeProviders(hostBridge: unknown): readonly string[] {
  const field = 'capabilities.hostBridge';
  if (hostBridge === undefined) return Object.freeze([]);
  const { providers } = requireRecordOf(hostBridge, ['providers'], field);
  if (!Array.isArray(providers)) {
    throw new AppStructureError(`${field}.providers must be an array`);
  }
  if (providers.length > maxProviders) {
    throw new AppStructureError(`${field}.providers must contain at most ${maxProviders} entries`);
  }
  const names = providers.map((name, index) =>
    requireIdentifier(name, `${field}.providers.${index}`),
  );
  if (new Set(names).size < names.length) {
    throw new AppStructureError(`${field}.providers must not contain duplicates`);
  }
  return Object.freeze(names.toSorted());
}

const versionedTopic = /^[a-z][a-z\d]*(?:[._-][a-z\d]+)*\/v[1-9]\d*$/;

/** Returns the topics of a manifest's `capabilities.subscriptions`, such as "chat.messages/v1". */
export function normalizeSubscriptions(topics: unknown): readonly string[] {
  if (topics === undefined) return Object.freeze([]);
  const isTopic = (topic: unknown): topic is string =>
    typeof topic === 'string' && topic.length <= maxTopicLength && versionedTopic.test(topic);
  if (!Array.isArray(topics) || !topics.every(isTopic)) {
    throw new AppStructureError('capabilities.subscriptions must contain versioned topics');
  }
  if (new Set(topics).size < topics.length) {
    throw new AppStructureError('capabilities.subscriptions must be unique');
  }
  return Object.freeze([...topics]);
}

/** Returns the size of a floating surface. */
export function normalizeSurfaceSize(size: unknown): AppSurfaceSize {
  const field = 'capabilities.surfaces.size';
  const record = requireRecordOf(size, ['initial', 'minimum', 'maximum'], field);
  const read = (which: keyof AppSurfaceSize): AppSurfaceSize['initial'] => {
    const dimensions = requireRecordOf(record[which], ['width', 'height'], `${field}.${which}`);
    const readPixels = (dimension: 'width' | 'height'): number => {
      const pixels = dimensions[dimension];
      if (Number.isInteger(pixels) && Number(pixels) >= 1 && Number(pixels) <= maxSurfacePixels) {
        return Number(pixels);
      }
      throw new AppStructureError(`${field}.${which}.${dimension} must be a bounded integer`);
    };
    return Object.freeze({ width: readPixels('width'), height: readPixels('height') });
  };
  const [initial, minimum, maximum] = [read('initial'), read('minimum'), read('maximum')];
  for (const dimension of ['width', 'height'] as const) {
    if (minimum[dimension] > maximum[dimension]) {
      throw new AppStructureError(`${field}.minimum.${dimension} exceeds maximum`);
    }
    if (initial[dimension] < minimum[dimension] || initial[dimension] > maximum[dimension]) {
      throw new AppStructureError(`${field}.initial.${dimension} must be within bounds`);
    }
  }
  return Object.freeze({ initial, minimum, maximum });
}

/** Returns the `capabilities.desk` of a manifest, which says that the application has a place beside tasks. */
export function normalizeDesk(desk: unknown): { readonly view?: string } {
  const { view } = requireRecordOf(desk, ['view'], 'capabilities.desk');
  if (view === undefined) return Object.freeze({});
  return Object.freeze({ view: requireIdentifier(view, 'capabilities.desk.view') });
}

/** Returns the `ext` of a manifest. */
export function normalizeLocalMcpAppsConfig({ ext }: { readonly ext?: unknown }): {
  readonly mcpApps?: boolean;
} {
  if (ext === undefined) return Object.freeze({});
  const { mcpApps } = requireRecordOf(ext, ['mcpApps'], 'ext');
  if (mcpApps === undefined) return Object.freeze({});
  if (typeof mcpApps !== 'boolean') throw new AppStructureError('ext.mcpApps must be a boolean');
  return Object.freeze({ mcpApps });
}

/** Returns a copy of a surface, of which only the size has a fixed form. */
export function normalizeSurface(surface: unknown): { readonly size: AppSurfaceSize } {
  const record = requireRecord(surface, 'capabilities.surfaces');
  return Object.freeze({ ...structuredClone(record), size: normalizeSurfaceSize(record.size) });
}
