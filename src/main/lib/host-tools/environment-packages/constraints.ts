const DEPENDENCY_ALIASES = new Map([
  ['nodejs', 'node'],
  ['node.js', 'node'],
  ['python3', 'python'],
  ['golang', 'go'],
]);
export const TARGET_VALUES = ['host', 'sandbox'] as const;
const MAX_FILE_NAME_BYTES = 200;

type Normalized<Value> = { ok: true; value: Value } | { ok: false; message: string };
type Target = (typeof TARGET_VALUES)[number];

interface PackageConstraints {
  dependency: string;
  platform: string;
  arch: string;
  version?: string;
  file_name?: string;
  checksum_sha256?: string;
}

const accept = <Value>(value: Value): Normalized<Value> => ({ ok: true, value });
const refuse = (message: string): Normalized<never> => ({ ok: false, message });

export function normalizeDependency(value: unknown): Normalized<string> {
  if (typeof value !== 'string') return refuse('dependency must be a string');
  const given = value.trim().toLowerCase();
  if (given === '') return refuse('dependency must not be empty');
  const name = DEPENDENCY_ALIASES.get(given) ?? given;
  if (/^[a-z0-9][a-z0-9._-]{0,63}$/.test(name)) return accept(name);
  return refuse('dependency must match [a-z0-9][a-z0-9._-]{0,63} after trim and lowercase');
}

export function normalizeTarget(
  value: unknown,
  { isVmMode }: { isVmMode: boolean },
): Normalized<Target> {
  const result = normalizeOptional('target', value, (text) => {
    const target = TARGET_VALUES.find((known) => known === text.toLowerCase());
    return target ? accept(target) : refuse(`target must be one of: ${TARGET_VALUES.join(', ')}`);
  });
  return result.ok ? accept(result.value ?? (isVmMode ? 'sandbox' : 'host')) : result;
}

export function normalizeVersionConstraint(value: unknown): Normalized<string | undefined> {
  return normalizeOptional('version', value, (text) =>
    /^[0-9A-Za-z][0-9A-Za-z.+_-]{0,63}$/.test(text)
      ? accept(text)
      : refuse(
          'version must match [0-9A-Za-z][0-9A-Za-z.+_-]{0,63}; ranges like ^20 are not supported',
        ),
  );
}

export function normalizeFileNameConstraint(value: unknown): Normalized<string | undefined> {
  return normalizeOptional('file_name', value, (text) => {
    if (Buffer.byteLength(text) > MAX_FILE_NAME_BYTES) {
      return refuse(`file_name must be at most ${MAX_FILE_NAME_BYTES} bytes`);
    }
    return /[/\\]/.test(text) ? refuse('file_name must not contain path separators') : accept(text);
  });
}

export function normalizeChecksumConstraint(value: unknown): Normalized<string | undefined> {
  return normalizeOptional('checksum_sha256', value, (text) =>
    /^[\da-f]{64}$/i.test(text)
      ? accept(text.toLowerCase())
      : refuse('checksum_sha256 must be 64 lowercase hex characters'),
  );
}

/** An absent, null or blank value means no constraint. */
function normalizeOptional<Value>(
  name: string,
  value: unknown,
  check: (text: string) => Normalized<Value>,
): Normalized<Value | undefined> {
  const text = value ?? '';
  if (typeof text !== 'string') return refuse(`${name} must be a string`);
  return text.trim() === '' ? accept(undefined) : check(text.trim());
}

export function buildEnvironmentPackageQuery(constraints: PackageConstraints): string {
  const query = new URLSearchParams();
  for (const name of [
    'dependency',
    'platform',
    'arch',
    'version',
    'file_name',
    'checksum_sha256',
  ] as const) {
    if (constraints[name]) query.set(name, constraints[name]);
  }
  return query.toString();
}
