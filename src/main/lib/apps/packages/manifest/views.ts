import type {
  AppFileLifecycle,
  AppPresentation,
  AppView,
  AppViewSecurity,
} from '#shared/apps/manifest.ts';
import type { AppTrustLevel } from '#shared/apps/permissions.ts';
import { AppStructureError, requireRecord, requireRecordOf } from '#shared/apps/structure.ts';
import { isPlainRecord, readDataEntry } from '#shared/json.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';
import { APP_UI_ROOT, createAppServerName } from '../../constants.ts';
import {
  checkStructure,
  manifestError,
  requireManifestRecordOf,
  requireManifestText,
  requirePackageFile,
} from './checks.ts';
import { normalizeFileEntrypoints } from './file-entrypoints.ts';
import {
  assertNuvikWorkViewSecurityRuntime,
  normalizeNuvikWorkViewSecurity,
  normalizeOrigins,
} from './view-security.ts';

const maxViews = 64;
const maxTitleLength = 120;
const maxDimension = 4096;

const presentationFields = {
  hidden: { kind: 'a boolean', matches: (value: unknown) => typeof value === 'boolean' },
  defaultOpenMode: {
    kind: '"gui" or "desk"',
    matches: (value: unknown) => value === 'gui' || value === 'desk',
  },
};

/** Returns the `presentation` of a manifest, without the keys whose value is absent. */
export function normalizeNuvikWorkAppPresentation(
  value: unknown,
  field = 'presentation',
): AppPresentation | undefined {
  if (value === undefined) return undefined;
  if (!isPlainRecord(value)) throw new AppStructureError(`${field} must be a plain object`);
  const presentation: Record<string, unknown> = {};
  for (const key of Reflect.ownKeys(value)) {
    if (key !== 'hidden' && key !== 'defaultOpenMode') {
      throw new AppStructureError(`${field} contains an unknown field: ${String(key)}`);
    }
    const { kind, matches } = presentationFields[key];
    const entry = readDataEntry(value, key);
    if (!entry || (entry.value !== undefined && !matches(entry.value))) {
      throw new AppStructureError(`${field}.${key} must be ${kind} value`);
    }
    if (entry.value !== undefined) presentation[key] = entry.value;
  }
  return Object.freeze(presentation);
}

interface ViewDeclarations {
  readonly appId: string;
  readonly minVersion: string;
  readonly trustLevel: AppTrustLevel;
  readonly packageFiles: ReadonlySet<string>;
}

/** Returns the `capabilities.views` of a manifest. */
export function normalizeViews(value: unknown, context: ViewDeclarations): readonly AppView[] {
  const field = 'capabilities.views';
  if (!Array.isArray(value) || value.length > maxViews) {
    throw manifestError(`${field} 必须是最多 ${maxViews} 项的数组。`, field);
  }
  const ids = new Set<string>();
  const views = Array.from(value, (declaration: unknown, index) => {
    const view = normalizeView(declaration, `${field}.${index}`, context);
    if (ids.has(view.id)) throw manifestError('View id 不能重复。', `${field}.${index}.id`);
    ids.add(view.id);
    return view;
  });
  return Object.freeze(views);
}

const viewKeys = [
  'id',
  'title',
  'resourceUri',
  'entrypoints',
  'fileLifecycle',
  'hideFileHeader',
  'torvane',
  'security',
];
const viewId = /^[A-Za-z\d][\w.-]{0,127}$/;

function normalizeView(
  value: unknown,
  field: string,
  { appId, minVersion, trustLevel, packageFiles }: ViewDeclarations,
): AppView {
  const view = requireManifestRecordOf(value, viewKeys, field);
  const { id, entrypoints } = view;
  if (typeof id !== 'string' || !viewId.test(id)) {
    throw manifestError(`${field}.id 无效。`, `${field}.id`);
  }
  const title = requireManifestText(view.title, maxTitleLength, `${field}.title`);
  const resourceUri = requireViewDocument(view.resourceUri, appId, packageFiles, field);
  const files =
    entrypoints === undefined
      ? undefined
      : checkStructure(`${field}.entrypoints`, () =>
          normalizeFileEntrypoints(entrypoints, `views.${id}.entrypoints`),
        );
  const security = checkStructure(`${field}.security`, () => {
    if (view.security === undefined) return undefined;
    const normalized = normalizeNuvikWorkViewSecurity(view.security);
    assertNuvikWorkViewSecurityRuntime(minVersion, normalized);
    return normalized;
  });
  const viewContext = { hasFileEntrypoints: Boolean(files?.length), security };
  return Object.freeze({
    id,
    title,
    resourceUri,
    ...(files && { entrypoints: files }),
    ...normalizeInstalledViewProfile(view, viewContext, trustLevel, field),
    ...(security && { security }),
  });
}

/** Returns the address of the view's document. Throws unless the package holds it among its views. */
function requireViewDocument(
  value: unknown,
  appId: string,
  packageFiles: ReadonlySet<string>,
  viewField: string,
): string {
  const field = `${viewField}.resourceUri`;
  const base = `ui://${createAppServerName(appId)}/`;
  const path = typeof value === 'string' && value.startsWith(base) ? value.slice(base.length) : '';
  if (!/^[^?#]+\.html?$/i.test(path)) {
    throw manifestError(`${field} 必须是 ${base} 下的 HTML 文件。`, field);
  }
  const file = `${APP_UI_ROOT}/${decodePercent(path) ?? ''}`;
  if (!requirePackageFile(file, field, packageFiles).startsWith(`${APP_UI_ROOT}/`)) {
    throw manifestError(`${field} 必须位于 ${APP_UI_ROOT} 目录。`, field);
  }
  return String(value);
}

type ViewProfile = Pick<AppView, 'fileLifecycle' | 'hideFileHeader' | 'torvane'>;

/** Returns what only the views of trusted applications may declare. */
export function normalizeInstalledViewProfile(
  view: Readonly<Record<string, unknown>>,
  viewContext: {
    readonly hasFileEntrypoints: boolean;
    readonly security: AppViewSecurity | undefined;
  },
  trustLevel: AppTrustLevel,
  field: string,
): ViewProfile {
  const { fileLifecycle, hideFileHeader, torvane } = view;
  const isTrusted = trustLevel !== 'public';
  for (const key of ['hideFileHeader', 'fileLifecycle']) {
    if (view[key] === undefined || isTrusted) continue;
    throw manifestError(`${key} 仅支持 first-party 或 private 的应用。`, `${field}.${key}`);
  }
  if (torvane !== undefined && !isTrusted) {
    const message = '托尔万免登声明仅支持 first-party 或 private 的已声明 View。';
    throw manifestError(message, `${field}.torvane`);
  }
  if (hideFileHeader !== undefined && typeof hideFileHeader !== 'boolean') {
    throw manifestError('hideFileHeader 必须是布尔值。', `${field}.hideFileHeader`);
  }
  const lifecycle = checkStructure(`${field}.fileLifecycle`, () =>
    normalizeFileLifecycle(fileLifecycle, viewContext.hasFileEntrypoints),
  );
  return {
    ...(lifecycle && { fileLifecycle: lifecycle }),
    ...(hideFileHeader !== undefined && { hideFileHeader }),
    ...(torvane !== undefined && {
      torvane: normalizeSignOn(torvane, viewContext.security, `${field}.torvane`),
    }),
  };
}

/** Returns the origins at which the view signs the user in. The view's own policy has to allow them. */
function normalizeSignOn(
  value: unknown,
  security: AppViewSecurity | undefined,
  field: string,
): NonNullable<AppView['torvane']> {
  try {
    const { zrvSso } = requireRecordOf(value, ['zrvSso'], 'torvane');
    const origins = normalizeOrigins(zrvSso, 'torvane.zrvSso');
    const { connectDomains = [], frameDomains = [] } = security?.csp ?? {};
    const foreign = origins.find(
      (origin) => ![...connectDomains, ...frameDomains].includes(origin),
    );
    if (foreign === undefined) return Object.freeze({ zrvSso: origins });
    throw new AppStructureError(`view.security.csp does not allow ${foreign}`);
  } catch (error) {
    if (!(error instanceof AppStructureError)) throw error;
    throw manifestError(`ZRV SSO 声明无效：${error.message}`, field, error);
  }
}

/** Returns what happens to a view when its file is opened elsewhere. */
export function normalizeFileLifecycle(
  value: unknown,
  hasFileEntrypoints: boolean,
  field = 'fileLifecycle',
): AppFileLifecycle | undefined {
  if (value === undefined) return undefined;
  if (!hasFileEntrypoints) throw new AppStructureError(`${field} requires file entrypoints`);
  const { externalOpen = 'keep-view', ...others } = requireRecord(value, field);
  if (Reflect.ownKeys(others).length > 0) {
    throw new AppStructureError(`${field} contains unsupported fields`);
  }
  if (externalOpen !== 'keep-view' && externalOpen !== 'prepare-save-and-close') {
    throw new AppStructureError(`${field}.externalOpen is invalid`);
  }
  return Object.freeze({ externalOpen });
}

/** Returns a width and a height in pixels. */
export function normalizeDimensions(
  value: unknown,
  field: string,
): { readonly width: number; readonly height: number } {
  const dimensions = requireManifestRecordOf(value, ['width', 'height'], field);
  const read = (key: 'width' | 'height'): number => {
    const pixels = dimensions[key];
    if (Number.isInteger(pixels) && Number(pixels) >= 1 && Number(pixels) <= maxDimension) {
      return Number(pixels);
    }
    throw manifestError(`${field}.${key} 必须是 1 至 ${maxDimension} 的整数。`, `${field}.${key}`);
  };
  return Object.freeze({ width: read('width'), height: read('height') });
}
