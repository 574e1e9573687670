import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectionUpdate } from '../library/whatsapp-library.ts';
import { REACHOUT_TIMELOCK_FILE, type WhatsAppAuthFiles } from './auth-files.ts';

/** A restriction that WhatsApp puts on the messages of linked devices. */
export interface ReachoutTimelock {
  enforcementType: string;
  isActive: boolean;
  endsAtMs?: number;
}

const updateName = 'NotificationUserReachoutTimelockUpdate';

/** Reads the restriction from a node of WhatsApp's protocol, if it reports one. */
export function extractReachoutTimelockFromNode(node: unknown): ReachoutTimelock | undefined {
  const children = isRecord(node) && Array.isArray(node.content) ? (node.content as unknown[]) : [];
  const update = children.find(
    (child) =>
      isRecord(child) &&
      child.tag === 'update' &&
      isRecord(child.attrs) &&
      child.attrs.op_name === updateName,
  ) as { content?: unknown } | undefined;
  if (!update) return undefined;
  try {
    const { data } = JSON.parse(decodeContent(update.content)) as { data?: unknown };
    return isRecord(data) ? toTimelock(data.xwa2_notify_account_reachout_timelock) : undefined;
  } catch {
    return undefined;
  }
}

/** Reads the restriction from the client's own record of the connection. */
export function extractReachoutTimelockFromUpdate({
  reachoutTimeLock: lock,
}: ConnectionUpdate): ReachoutTimelock | undefined {
  if (!lock) return undefined;
  const { isActive, enforcementType, timeEnforcementEnds } = lock;
  return toTimelock({
    is_active: isActive === true,
    enforcement_type: enforcementType,
    time_enforcement_ends: timeEnforcementEnds && timeEnforcementEnds.getTime() / 1000,
  });
}

/** Keeps the last restriction of each account in its directory. */
export class ReachoutTimelocks {
  readonly #files: WhatsAppAuthFiles;

  constructor(files: WhatsAppAuthFiles) {
    this.#files = files;
  }

  /** Stores the restriction that the client mentions in a log entry, if any. */
  async recordReachoutTimelockFromClientArgs(
    args: readonly unknown[],
    log: CategoryLogger,
    directory?: string,
  ): Promise<void> {
    const lock = extractReachoutTimelock(args);
    if (lock) await this.record(lock, log, directory);
  }

  async record(lock: ReachoutTimelock, log: CategoryLogger, directory?: string): Promise<void> {
    if (directory) await this.persistReachoutTimelock(directory, lock, log);
    const { isActive, enforcementType, endsAtMs } = lock;
    if (isActive) {
      const endsAt = endsAtMs === undefined ? undefined : new Date(endsAtMs).toISOString();
      log.warn('WhatsApp companion reachout timelock active', { enforcementType, endsAt });
    } else log.info('WhatsApp companion reachout timelock inactive');
  }

  async persistReachoutTimelock(
    directory: string,
    lock: ReachoutTimelock,
    log: CategoryLogger,
  ): Promise<void> {
    try {
      const text = lock.isActive ? JSON.stringify(lock) : undefined;
      await this.#files.writeIdentityAuthFile(directory, REACHOUT_TIMELOCK_FILE, text);
    } catch (error) {
      log.warn('Failed to persist the reachout timelock', { error: errorMessage(error) });
    }
  }

  async readPersistedReachoutTimelock(directory: string): Promise<ReachoutTimelock | undefined> {
    try {
      const text = await this.#files.readIdentityAuthFile(directory, REACHOUT_TIMELOCK_FILE);
      const lock: unknown = JSON.parse(text ?? 'null');
      if (!isRecord(lock)) return undefined;
      const { enforcementType, isActive, endsAtMs } = lock;
      if (typeof enforcementType !== 'string' || typeof isActive !== 'boolean') return undefined;
      return { enforcementType, isActive, ...(typeof endsAtMs === 'number' && { endsAtMs }) };
    } catch {
      return undefined;
    }
  }

  /** Returns the restriction that holds now. Forgets one that has ended. */
  async getActiveReachoutTimelock(
    now = Date.now(),
    directory?: string,
  ): Promise<ReachoutTimelock | undefined> {
    if (!directory) return undefined;
    const lock = await this.readPersistedReachoutTimelock(directory);
    if (!lock?.isActive) return undefined;
    if (lock.endsAtMs === undefined || lock.endsAtMs > now) return lock;
    await this.#files.writeIdentityAuthFile(directory, REACHOUT_TIMELOCK_FILE, undefined);
    return undefined;
  }
}

/** The client logs nodes by themselves or as a field. The last report is the latest one. */
function extractReachoutTimelock(args: readonly unknown[]): ReachoutTimelock | undefined {
  const nodes = args.flatMap((value) => (isRecord(value) ? [value, value.node] : []));
  return nodes.map(extractReachoutTimelockFromNode).findLast((lock) => lock !== undefined);
}

function toTimelock(value: unknown): ReachoutTimelock | undefined {
  if (!isRecord(value)) return undefined;
  const { enforcement_type: type, is_active: isActive, time_enforcement_ends: ends } = value;
  if (!type && isActive !== false) return undefined;
  const endsAtMs = Number(ends) * 1000;
  return {
    enforcementType: typeof type === 'string' && type ? type : 'UNKNOWN',
    isActive: isActive === true,
    ...(Number.isFinite(endsAtMs) && endsAtMs > 0 && { endsAtMs }),
  };
}

function decodeContent(content: unknown): string {
  return typeof content === 'string' ? content : Buffer.from(content as Uint8Array).toString();
}
