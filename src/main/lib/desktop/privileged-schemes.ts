import type { PrivilegedScheme, Schemes } from '#platform/shell/api.ts';

const SCHEME_NAME_PATTERN = /^[a-z][a-z0-9-]*$/;

const BROWSER_RESERVED_SCHEMES = (
  'about blob chrome chrome-extension data devtools file filesystem ftp http https javascript ' +
  'mailto view-source ws wss'
).split(' ');

const ALLOWED_PRIVILEGE_KEYS = new Set([
  'standard',
  'secure',
  'supportFetchAPI',
  'bypassCSP',
  'corsEnabled',
  'stream',
]);

const builtInSchemes = ['local-file', 'picture'].map((scheme): PrivilegedScheme => ({
  scheme,
  privileges: {
    standard: false,
    secure: true,
    supportFetchAPI: true,
    bypassCSP: true,
    corsEnabled: true,
    stream: true,
  },
}));

/** Declares the built-in schemes and those of the profile. Throws, declaring none, if one is invalid. */
export function registerPrivilegedSchemes(
  schemes: Pick<Schemes, 'declare'>,
  profileSchemes: readonly PrivilegedScheme[],
): void {
  schemes.declare(mergeProfilePrivilegedSchemes(builtInSchemes, profileSchemes));
}

function mergeProfilePrivilegedSchemes(
  builtIn: readonly PrivilegedScheme[],
  profileSchemes: readonly PrivilegedScheme[],
): PrivilegedScheme[] {
  const taken = new Set([...BROWSER_RESERVED_SCHEMES, ...builtIn.map(({ scheme }) => scheme)]);
  const declared = new Set<string>();
  for (const entry of profileSchemes) {
    const { scheme } = entry;
    if (!SCHEME_NAME_PATTERN.test(scheme)) fail(scheme, `must match ${SCHEME_NAME_PATTERN}`);
    if (taken.has(scheme)) fail(scheme, 'conflicts with a built-in or browser scheme');
    if (declared.has(scheme)) fail(scheme, 'is declared more than once');
    assertAllowedPrivileges(entry);
    declared.add(scheme);
  }
  return [...builtIn, ...profileSchemes];
}

function assertAllowedPrivileges({ scheme, privileges }: PrivilegedScheme): void {
  for (const [key, value] of Object.entries(privileges)) {
    if (!ALLOWED_PRIVILEGE_KEYS.has(key)) fail(scheme, `declares unsupported privilege "${key}"`);
    if (value !== undefined && typeof value !== 'boolean') {
      fail(scheme, `privilege "${key}" must be a boolean`);
    }
  }
}

function fail(scheme: string, problem: string): never {
  throw new Error(`Profile privileged scheme "${scheme}" ${problem}`);
}
