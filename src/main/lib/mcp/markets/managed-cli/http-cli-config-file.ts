import type { BigIntStats } from 'node:fs';
import { lstat, open, rm } from 'node:fs/promises';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export type ServerBuckets = Partial<
  Record<'mcpServers' | 'cliConnectors', Record<string, Record<string, unknown>>>
>;

/** The configuration cannot be rewritten without losing something. */
export class HttpCliConfigError extends CodedError {
  readonly reason: 'invalid_config' | 'source_changed';

  constructor(reason: 'invalid_config' | 'source_changed') {
    super('CLI_CONFIG_UNREPAIRABLE', { message: reason });
    this.reason = reason;
  }
}

const buckets = ['mcpServers', 'cliConnectors'] as const;
const stringOrNumber = /"(?:[^"\\]|\\.)*"?|-?\d[\d.eE+-]*/g;
const decimal = /^(-?)(\d+)(?:\.(\d+))?(?:[eE]([+-]?\d+))?$/;

/** Parses a configuration strictly: writing the result back must not change any of its values. */
export function parseConfig(bytes: Uint8Array): ServerBuckets & Record<string, unknown> {
  const buffer = Buffer.from(bytes);
  const text = buffer.toString('utf8');
  const config = Buffer.from(text, 'utf8').equals(buffer) ? parseJson(text) : undefined;
  if (!isRecord(config) || !hasOnlyExactNumbers(text)) {
    throw new HttpCliConfigError('invalid_config');
  }
  for (const bucket of buckets) {
    const servers = config[bucket];
    const isValid =
      servers === undefined || (isRecord(servers) && Object.values(servers).every(isRecord));
    if (!isValid) throw new HttpCliConfigError('invalid_config');
  }
  return config;
}

/** Returns a regular file's content, or undefined for anything else. Throws if it is replaced meanwhile. */
export async function readSnapshot(
  file: string,
): Promise<{ bytes: Buffer; status: BigIntStats } | undefined> {
  const before = await lstatIfExists(file);
  if (!before?.isFile()) return undefined;
  const handle = await open(file, 'r');
  try {
    const opened = await handle.stat({ bigint: true });
    if (!isSameFile(opened, before)) throw new HttpCliConfigError('source_changed');
    const bytes = await handle.readFile();
    const [after, current] = [await handle.stat({ bigint: true }), await lstatIfExists(file)];
    if (!isSameFile(after, before) || !current || !isSameFile(current, before)) {
      throw new HttpCliConfigError('source_changed');
    }
    return { bytes, status: after };
  } finally {
    await handle.close();
  }
}

/** Writes a new file that only the user can read. Fails if it exists, and leaves no partial one. */
export async function writePrivateFile(
  file: string,
  bytes: Uint8Array,
  log: Pick<CategoryLogger, 'warn'>,
): Promise<void> {
  const handle = await open(file, 'wx', 0o600);
  try {
    await handle.writeFile(bytes);
    await handle.sync();
    await handle.close();
  } catch (error) {
    await handle.close().catch(() => {});
    await rm(file).catch(() => {
      const reason = { reason: 'cleanup_failed' };
      log.warn('Failed to remove HTTP CLI config repair file', reason);
    });
    throw error;
  }
}

function hasOnlyExactNumbers(text: string): boolean {
  return (text.match(stringOrNumber) ?? []).every((literal) => {
    if (literal.startsWith('"')) return true;
    const value = Number(literal);
    return (
      Number.isFinite(value) &&
      !Object.is(value, -0) &&
      canonicalDecimal(literal) === canonicalDecimal(String(value))
    );
  });
}

/** Returns equal texts for equal values: the digits without outer zeros, and their exponent. */
function canonicalDecimal(literal: string): string | undefined {
  const match = decimal.exec(literal);
  if (!match) return undefined;
  const [, sign, whole = '', fraction = '', exponent = '0'] = match;
  const digits = (whole + fraction).replace(/^0+/, '');
  const significant = digits.replace(/(?<!0)0+$/, '');
  if (!significant) return '0';
  const scale = Number(exponent) - fraction.length + digits.length - significant.length;
  return `${sign}${significant}e${scale}`;
}

async function lstatIfExists(file: string): Promise<BigIntStats | undefined> {
  try {
    return await lstat(file, { bigint: true });
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Returns whether both describe the same file with the same content. */
export function isSameFile(one: BigIntStats, other: BigIntStats): boolean {
  return (
    one.dev === other.dev &&
    one.ino === other.ino &&
    one.size === other.size &&
    one.mtimeNs === other.mtimeNs
  );
}
