import { normalizeAppMainRuntime } from '#shared/apps/descriptors/main-runtime.ts';
import type {
  AppCapabilities,
  AppManifest,
  AppServiceRuntime,
  NkappFormat,
} from '#shared/apps/manifest.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import { isAppId, isDisplayText, type LocalizedText } from '#shared/apps/structure.ts';
import { isAppVersion } from '#shared/apps/versions.ts';
import { isPlainRecord } from '#shared/json.ts';
import { APP_MAIN_FILE, APP_MANAGER_ID, APP_SERVICE_FILE } from '../../constants.ts';
import {
  normalizeApplicationPermissions,
  normalizeDesk,
  normalizeHostBridgeProviders,
  normalizeLocalMcpAppsConfig,
  normalizeSubscriptions,
  normalizeSurface,
} from './capabilities.ts';
import {
  checkStructure,
  manifestError,
  requireManifestRecord,
  requireManifestRecordOf,
  requireManifestText,
  requirePackageFile,
} from './checks.ts';
import { normalizeMainAgent } from './main-agent.ts';
import { normalizeSettingsFields } from './settings.ts';
import { normalizeDimensions, normalizeNuvikWorkAppPresentation, normalizeViews } from './views.ts';

const manifestVersions = { 'nkapp-v2': 2, 'nkapp-v3': 3, 'nkapp-v4': 4 } as const;
const applicationType = 'nuvikwork-app';

/** Returns the format that a manifest declares. Only the three known ones can be installed. */
export function classifyManifestFormat(rawManifest: unknown): NkappFormat {
  if (!isPlainRecord(rawManifest) || rawManifest.type !== applicationType) {
    return 'nkapp-unknown-version';
  }
  const formats = Object.entries(manifestVersions) as [NkappFormat, number][];
  const known = formats.find(([, version]) => version === rawManifest.manifestVersion);
  return known?.[0] ?? 'nkapp-unknown-version';
}

const maxNameLength = 120;
const maxDisplayNameLength = 80;
const maxDescriptionLength = 4096;
/** All of them can float over the desktop at once. */
const maxSurfaces = 4;

interface ManifestContext {
  readonly packageFiles: ReadonlySet<string>;
  /** What the package's origin entitles it to. */
  readonly trustLevel: AppTrustLevel;
}

/**
 * Returns the checked manifest. Throws at its first fault. Further keys at the top level are allowed: releases and
 * build tools keep facts of their own there.
 */
export function normalizeManifest(
  rawManifest: Readonly<Record<string, unknown>>,
  format: NkappFormat,
  { packageFiles, trustLevel }: ManifestContext,
): { readonly manifest: AppManifest } {
  if (format === 'nkapp-unknown-version') {
    throw manifestError('不支持的 NKAPP 清单版本或应用类型。', 'manifestVersion');
  }
  const { id, version, description, icon } = rawManifest;
  if (!isAppId(id)) throw manifestError('应用 id 无效。', 'id');
  if (!isAppVersion(version)) throw manifestError('应用 version 必须是语义化版本。', 'version');
  const name = requireManifestText(rawManifest.name, maxNameLength, 'name');
  const displayName = normalizeManifestDisplayName(rawManifest.displayName);
  if (
    description !== undefined &&
    !(typeof description === 'string' && description.length <= maxDescriptionLength)
  ) {
    throw manifestError(
      `description 必须是最多 ${maxDescriptionLength} 个字符的文本。`,
      'description',
    );
  }
  const author =
    rawManifest.author === undefined
      ? undefined
      : requireManifestText(rawManifest.author, maxNameLength, 'author');
  const iconFile = icon === undefined ? undefined : requirePackageFile(icon, 'icon', packageFiles);
  const runtime = normalizeRuntime(rawManifest.runtime, packageFiles);
  const hasMainAgent = format === 'nkapp-v2' && rawManifest.mainAgent !== undefined;
  const permissions = checkStructure('permissions', () =>
    normalizeApplicationPermissions(
      rawManifest.permissions,
      trustLevel,
      applicationType,
      format === 'nkapp-v2',
    ),
  );
  const { minVersion } = runtime;
  const context = { appId: id, minVersion, trustLevel, packageFiles };
  const entrypoints = normalizeEntrypoints(rawManifest.entrypoints);
  const presentation = checkStructure('presentation', () =>
    normalizeNuvikWorkAppPresentation(rawManifest.presentation),
  );
  // Users could neither see nor remove it.
  if (trustLevel === 'public' && (presentation?.hidden || id === APP_MANAGER_ID)) {
    throw manifestError('只有官方应用可以对用户隐藏。', 'presentation.hidden');
  }
  const manifest: AppManifest = {
    manifestVersion: manifestVersions[format],
    type: applicationType,
    id,
    version,
    name,
    ...(displayName && { displayName }),
    ...(description !== undefined && { description }),
    ...(author !== undefined && { author }),
    ...(iconFile !== undefined && { icon: iconFile }),
    runtime,
    ...(hasMainAgent && { mainAgent: normalizeMainAgent(rawManifest.mainAgent, packageFiles) }),
    permissions,
    capabilities: normalizeCapabilities(rawManifest.capabilities, context),
    ...(entrypoints && { entrypoints }),
    ...(presentation && { presentation }),
    ...(rawManifest.settings !== undefined && {
      settings: normalizeSettingsFields(rawManifest.settings),
    }),
    ext: checkStructure('ext', () => normalizeLocalMcpAppsConfig(rawManifest)),
  };
  return { manifest: Object.freeze(manifest) };
}

/** Returns the names of the application in both languages. */
export function normalizeManifestDisplayName(value: unknown): LocalizedText | undefined {
  const field = 'displayName';
  if (value === undefined) return undefined;
  if (!isPlainRecord(value)) throw manifestError('displayName 必须是 en/zh 对象。', field);
  const { en, zh, ...others } = value;
  if (en === undefined || zh === undefined || Object.keys(others).length > 0) {
    throw manifestError('displayName 必须且只能包含 en 与 zh。', field);
  }
  if (!isDisplayText(en, maxDisplayNameLength) || !isDisplayText(zh, maxDisplayNameLength)) {
    throw manifestError('displayName 无效。', field);
  }
  return Object.freeze({ en, zh });
}

function normalizeRuntime(
  value: unknown,
  packageFiles: ReadonlySet<string>,
): AppManifest['runtime'] {
  const keys = ['minVersion', 'main', 'service', 'toolCatalog'];
  const runtime = requireManifestRecordOf(value, keys, 'runtime');
  const { minVersion, toolCatalog } = runtime;
  if (!isAppVersion(minVersion)) {
    throw manifestError('runtime.minVersion 必须是语义化版本。', 'runtime.minVersion');
  }
  const main = checkStructure('runtime.main', () => normalizeAppMainRuntime(runtime.main));
  requirePackageFile(APP_MAIN_FILE, 'runtime.main', packageFiles);
  const service = normalizeNuvikWorkAppService(runtime.service, packageFiles);
  return Object.freeze({
    minVersion,
    main,
    ...(service && { service }),
    ...(toolCatalog !== undefined && {
      toolCatalog: requirePackageFile(toolCatalog, 'runtime.toolCatalog', packageFiles),
    }),
  });
}

/** Returns the `runtime.service` of a manifest, whose module is the same in every package. */
export function normalizeNuvikWorkAppService(
  value: unknown,
  packageFiles: ReadonlySet<string>,
): AppServiceRuntime | undefined {
  const field = 'runtime.service';
  if (value === undefined) return undefined;
  const { entry, activation, retention } = requireManifestRecordOf(
    value,
    ['entry', 'activation', 'retention'],
    field,
  );
  if (entry !== APP_SERVICE_FILE) {
    throw manifestError(`${field}.entry 必须是 ${APP_SERVICE_FILE}。`, `${field}.entry`);
  }
  if (activation !== 'onDemand' && activation !== 'startup') {
    throw manifestError(`${field}.activation 仅支持 onDemand 或 startup。`, `${field}.activation`);
  }
  if (retention !== 'idle' && retention !== 'resident') {
    throw manifestError(`${field}.retention 仅支持 idle 或 resident。`, `${field}.retention`);
  }
  requirePackageFile(entry, `${field}.entry`, packageFiles);
  return Object.freeze({ entry, activation, retention });
}

function normalizeCapabilities(
  value: unknown,
  context: Parameters<typeof normalizeViews>[1],
): AppCapabilities {
  const field = 'capabilities';
  if (value === undefined) return Object.freeze({});
  const keys = ['hostBridge', 'views', 'subscriptions', 'surfaces', 'desk'];
  const declared = requireManifestRecordOf(value, keys, field);
  const { hostBridge, views, subscriptions, surfaces, desk } = declared;
  return Object.freeze({
    ...(hostBridge !== undefined && {
      hostBridge: Object.freeze({
        providers: checkStructure(`${field}.hostBridge`, () =>
          normalizeHostBridgeProviders(hostBridge),
        ),
      }),
    }),
    ...(views !== undefined && { views: normalizeViews(views, context) }),
    ...(subscriptions !== undefined && {
      subscriptions: checkStructure(`${field}.subscriptions`, () =>
        normalizeSubscriptions(subscriptions),
      ),
    }),
    ...(surfaces !== undefined && { surfaces: normalizeSurfaces(surfaces, `${field}.surfaces`) }),
    ...(desk !== undefined && { desk: checkStructure(`${field}.desk`, () => normalizeDesk(desk)) }),
  });
}

function normalizeSurfaces(
  value: unknown,
  field: string,
): NonNullable<AppCapabilities['surfaces']> {
  if (!Array.isArray(value) || value.length > maxSurfaces) {
    throw manifestError(`${field} 必须是最多 ${maxSurfaces} 项的数组。`, field);
  }
  const surfaces = Array.from(value, (surface: unknown, index) => {
    const at = `${field}.${index}`;
    const size = requireManifestRecord(requireManifestRecord(surface, at).size, `${at}.size`);
    for (const which of ['initial', 'minimum', 'maximum']) {
      normalizeDimensions(size[which], `${at}.size.${which}`);
    }
    return checkStructure(`${at}.size`, () => normalizeSurface(surface));
  });
  return Object.freeze(surfaces);
}

function normalizeEntrypoints(value: unknown): AppManifest['entrypoints'] {
  if (value === undefined) return undefined;
  const { primaryView } = requireManifestRecordOf(value, ['primaryView'], 'entrypoints');
  if (primaryView === undefined) return Object.freeze({});
  if (typeof primaryView === 'string') return Object.freeze({ primaryView });
  throw manifestError('entrypoints.primaryView 必须是 View id。', 'entrypoints.primaryView');
}
