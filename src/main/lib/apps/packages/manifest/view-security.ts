import { isLocalHost } from '#main/lib/mcp/apps/content-policy.ts';
import type { AppViewCsp, AppViewSecurity } from '#shared/apps/manifest.ts';
import { AppStructureError, requireRecordOf } from '#shared/apps/structure.ts';
import { compareRuntimeVersions } from '#shared/apps/versions.ts';
import { VIEW_SECURITY_MIN_RUNTIME, WASM_UNSAFE_EVAL_MIN_RUNTIME } from '../../constants.ts';

const cspLists = ['resourceDomains', 'connectDomains', 'frameDomains', 'baseUriDomains'] as const;
const maxOrigins = 128;

/** Returns the `security` of a view. */
export function normalizeNuvikWorkViewSecurity(
  value: unknown,
  field = 'view.security',
): AppViewSecurity {
  const { csp } = requireRecordOf(value, ['csp'], field);
  return Object.freeze({ csp: normalizeNuvikWorkViewCsp(csp, `${field}.csp`) });
}

/** Returns the origins that a view may use, sorted and each once. */
export function normalizeNuvikWorkViewCsp(value: unknown, field = 'view.security.csp'): AppViewCsp {
  const { wasmUnsafeEval, ...lists } = requireRecordOf(
    value,
    [...cspLists, 'wasmUnsafeEval'],
    field,
  );
  if (wasmUnsafeEval !== undefined && typeof wasmUnsafeEval !== 'boolean') {
    throw new AppStructureError(`${field}.wasmUnsafeEval must be a boolean`);
  }
  const given = cspLists.filter((key) => lists[key] !== undefined);
  return Object.freeze({
    ...Object.fromEntries(
      given.map((key) => [key, normalizeOrigins(lists[key], `${field}.${key}`)]),
    ),
    ...(wasmUnsafeEval !== undefined && { wasmUnsafeEval }),
  });
}

export function normalizeOrigins(list: unknown, field: string): readonly string[] {
  if (!Array.isArray(list) || list.length > maxOrigins) {
    throw new AppStructureError(`${field} must be an array of at most ${maxOrigins} origins`);
  }
  const origins = Array.from(list, (origin, index) => normalizeOrigin(origin, `${field}.${index}`));
  return Object.freeze([...new Set(origins)].toSorted());
}

const originForm = /^(https|wss):\/\/(\*\.)?([a-z\d-]+(?:\.[a-z\d-]+)+)(?::(\d{1,5}))?\/?$/i;
const defaultPort = '443';

/**
 * Returns an origin such as "https://api.example.com" or "https://*.example.com". Services of this computer and its
 * network obey requests without a sign-in, so a view reaches none of them.
 */
function normalizeOrigin(value: unknown, field: string): string {
  const [, scheme = '', wildcard = '', host = '', port] =
    (typeof value === 'string' && originForm.exec(value)) || [];
  if (!host || isLocalHost(host) || Number(port ?? defaultPort) > 65_535) {
    throw new AppStructureError(`${field} must be an https or wss origin`);
  }
  const suffix = port === undefined || port === defaultPort ? '' : `:${Number(port)}`;
  return `${scheme}://${wildcard}${host}${suffix}`.toLowerCase();
}

/** Throws if the view needs a newer runtime than the manifest asks for. */
export function assertNuvikWorkViewSecurityRuntime(
  minVersion: string,
  security: AppViewSecurity | undefined,
): void {
  if (!security) return;
  const requireRuntime = (key: string, version: string): void => {
    if (compareRuntimeVersions(minVersion, version) >= 0) return;
    throw new AppStructureError(`${key} requires runtime.minVersion >= ${version}`);
  };
  requireRuntime('view.security', VIEW_SECURITY_MIN_RUNTIME);
  if (security.csp.wasmUnsafeEval !== undefined) {
    requireRuntime('view.security.csp.wasmUnsafeEval', WASM_UNSAFE_EVAL_MIN_RUNTIME);
  }
}

/** Returns the Content-Security-Policy of a view. `selfSource` is the view's own origin. */
export function renderCsp(
  csp: AppViewCsp,
  baseUriExtras: readonly string[] = [],
  selfSource?: string,
  wasmUnsafeEval = false,
): string {
  const own = selfSource ? [selfSource] : [];
  const { resourceDomains = [], connectDomains = [], frameDomains = [], baseUriDomains = [] } = csp;
  const resources = [...own, ...resourceDomains];
  const wasm = wasmUnsafeEval ? ["'wasm-unsafe-eval'"] : [];
  const directives: [name: string, sources: string[]][] = [
    ['default-src', []],
    ['script-src', [...resources, "'unsafe-inline'", ...wasm]],
    ['style-src', [...resources, "'unsafe-inline'"]],
    ['img-src', [...resources, 'data:', 'blob:']],
    ['font-src', [...resources, 'data:']],
    ['media-src', [...resources, 'data:', 'blob:']],
    ['connect-src', [...own, ...connectDomains]],
    ['frame-src', [...frameDomains]],
    ['worker-src', []],
    ['object-src', []],
    ['base-uri', [...baseUriDomains, ...baseUriExtras]],
    ['form-action', []],
  ];
  return directives
    .map(([name, sources]) => [name, ...(sources.length > 0 ? sources : ["'none'"])].join(' '))
    .join('; ');
}
