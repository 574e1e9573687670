import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ReachoutTimelocks } from '../auth/reachout-timelock.ts';
import { parseJid, redactJid } from '../jids.ts';
import type { ClientLogLevel, ConnectOptions } from '../library/whatsapp-library.ts';

export interface ClientLogDeps {
  timelocks: Pick<ReachoutTimelocks, 'recordReachoutTimelockFromClientArgs'>;
  log: CategoryLogger;
}

interface LoggedLogin {
  authDir: string;
  socketClosed: boolean;
  /** Whether this is still the login that the user sees. */
  isActive: boolean;
}

type ClientLogArguments = Parameters<ConnectOptions['log']>;

/** Expected while an account is being linked: a time-out, and the restart after the scan. */
const transientLoginCodes = [408, 515];
const queryTimeout = 408;
const decryptionFailure = /decrypt|Bad MAC|No matching sessions|No session record/i;

/** Writes what the client logs while an account is being linked. */
export function logWhatsAppLoginEvent(
  { timelocks, log }: ClientLogDeps,
  login: LoggedLogin,
  ...[level, message, args]: ClientLogArguments
): void {
  void timelocks.recordReachoutTimelockFromClientArgs(args, log, login.authDir);
  const isExpected =
    readStatusCodes(args).some((code) => transientLoginCodes.includes(code)) ||
    login.socketClosed ||
    !login.isActive;
  write(log, isExpected ? 'debug' : level, message, args);
}

/** Writes what the client logs while the channel runs. `ownJids` are the addresses of the linked account. */
export function logWhatsAppSessionEvent(
  { timelocks, log }: ClientLogDeps,
  { authDir, ownJids }: { authDir: string; ownJids: readonly string[] },
  ...[level, message, args]: ClientLogArguments
): void {
  void timelocks.recordReachoutTimelockFromClientArgs(args, log, authDir);
  const isExpected =
    isSelfMessageDecryptNoise(message, args, ownJids) ||
    readStatusCodes(args).includes(queryTimeout);
  write(log, isExpected ? 'debug' : level, message, args);
}

/** The other devices of the account share keys only after a while, and their copies of own messages do not matter. */
export function isSelfMessageDecryptNoise(
  message: string,
  args: readonly unknown[],
  ownJids: readonly string[],
): boolean {
  const texts = args.flatMap((value) =>
    isRecord(value) ? [value.err, value.error].map(readErrorText) : [],
  );
  if (!decryptionFailure.test([message, ...texts].join(' '))) return false;
  return args.some((value) => {
    const key = isRecord(value) && isRecord(value.key) ? value.key : {};
    const jid = key.participant ?? key.remoteJid;
    const user = typeof jid === 'string' ? parseJid(jid)?.user : undefined;
    const isOwn = user !== undefined && ownJids.some((own) => parseJid(own)?.user === user);
    return key.fromMe === true || isOwn;
  });
}

/** Reduces the arguments of a log call to what identifies the event. They can hold whole messages. */
export function summarizeClientLogArgs(args: readonly unknown[]): unknown[] {
  return args.map((value) => {
    if (!isRecord(value)) return String(value);
    const { key, node, err, error } = value;
    return {
      ...(isRecord(key) && { key: pick(key, 'id', 'remoteJid', 'fromMe') }),
      ...(isRecord(node) && { node: { tag: node.tag, attrs: pick(node.attrs) } }),
      ...describeError('err', err),
      ...describeError('error', error),
    };
  });
}

function write(
  log: CategoryLogger,
  level: ClientLogLevel,
  message: string,
  args: readonly unknown[],
): void {
  log[level](message, summarizeClientLogArgs(args));
}

/** Returns the named fields that are present, or else all, with their addresses hidden. */
function pick(record: unknown, ...names: string[]): Record<string, unknown> {
  const fields = Object.entries(isRecord(record) ? record : {})
    .filter(([name]) => names.length === 0 || names.includes(name))
    .map(([name, value]) => {
      const isJid = typeof value === 'string' && value.includes('@');
      return [name, isJid ? redactJid(value) : value];
    });
  return Object.fromEntries(fields) as Record<string, unknown>;
}

function describeError(field: 'err' | 'error', error: unknown): Record<string, unknown> {
  if (typeof error !== 'object' || error === null) return {};
  const statusCode = readStatusCode(error);
  return {
    ...('name' in error && { [`${field}Name`]: error.name }),
    ...(statusCode !== undefined && { [`${field}StatusCode`]: statusCode }),
  };
}

function readStatusCodes(args: readonly unknown[]): number[] {
  return args
    .flatMap((value) => (isRecord(value) ? [value.err, value.error] : []))
    .map(readStatusCode)
    .filter((code) => code !== undefined);
}

/** Returns the status code by which the client tells its errors apart. */
export function readStatusCode(error: unknown): number | undefined {
  const output = typeof error === 'object' && error !== null && 'output' in error && error.output;
  const code = isRecord(output) ? output.statusCode : undefined;
  return typeof code === 'number' ? code : undefined;
}

function readErrorText(error: unknown): string {
  return error instanceof Error ? error.message : '';
}
