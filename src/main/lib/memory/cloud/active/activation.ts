import type { Lease } from '#main/lib/system/lease.ts';
import { importanceSchema } from '#shared/memory/memory-records.ts';
import { updateAwarenessSettings } from '../../awareness-settings.ts';
import { setEntryMeta } from '../../store/entry-meta.ts';
import type { CloudSnapshot } from '../client/snapshot.ts';
import { CloudMemoryError, isFinalFailure } from '../errors.ts';
import type { CloudMemoryLocalMigration } from '../migration/local-migration.ts';
import { hasMigrationSource } from '../migration/local-source.ts';
import { rejoinCloudMemory } from '../migration/rejoin.ts';
import {
  createRolloutWorkspace,
  hasRolloutWorkspace,
  openRolloutWorkspace,
  readRejoinChoice,
  type RejoinChoice,
  saveRejoinChoice,
} from '../migration/rollout-workspace.ts';
import type { CloudMemoryService } from '../service/cloud-memory-service.ts';
import {
  bindCloudProjection,
  bindWorkspace,
  closeMemoryDirectory,
  publishCloudMemory,
  unbindCloudMemory,
} from './bindings.ts';

/**
 * "on": the account may use cloud memory. "off": it may not, and the memory goes on locally. "unknown": nobody has
 * said yet, so everything stays as it was.
 */
export type CloudUse = 'on' | 'off' | 'unknown';

/** An agent whose memory is in the cloud or may move there. */
export interface ActiveCloudAgent {
  readonly agentName: string;
  readonly awarenessDir: string;
  readonly service: CloudMemoryService;
  readonly migration: CloudMemoryLocalMigration;
  /** Ends with the identity. */
  readonly lease: Lease;
  /** Throws as the lease does, and a `CloudMemoryIdentityPendingError` until the identity is confirmed. */
  readonly assertConfirmed: () => void;
  use: CloudUse;
  /** Where the agent's memory is, if not in the local files. */
  boundTo: 'cloud' | 'workspace' | undefined;
  /** Set while the memory has gone on locally after it was in the cloud. */
  rejoin: { choice: RejoinChoice } | undefined;
  /** True after a move that failed because the cloud has no room for the memory. */
  isTooLarge: boolean;
  timer: NodeJS.Timeout | undefined;
  /** Counts the failed attempts since the last success. */
  attempt: number;
  /** Milliseconds since the epoch. */
  retryAt: number | undefined;
}

/** Uses the memory that this device has of an earlier run. It needs no network. */
export async function activateStored(agent: ActiveCloudAgent): Promise<void> {
  const { root } = agent.service.store;
  if (await hasRolloutWorkspace(root)) await useWorkspace(agent);
  else if (agent.migration.complete && agent.service.store.healthy()) await bindCloud(agent);
  // The copy is damaged. Until it is read again, nothing must be written to the files from before the move.
  else if (agent.migration.complete) closeMemoryDirectory(agent.agentName, agent.awarenessDir);
}

/**
 * Brings the agent's memory to where the account's rights and the user's choice want it. `askConsent` is called if the
 * user has to decide first.
 */
export async function advance(agent: ActiveCloudAgent, askConsent: () => void): Promise<void> {
  const { service, migration, lease, awarenessDir } = agent;
  const { root } = service.store;
  if (agent.use === 'off' && migration.complete && !(await hasRolloutWorkspace(root))) {
    const snapshot = service.store.snapshot();
    if (snapshot) {
      await createRolloutWorkspace(root, snapshot, lease);
      await useWorkspace(agent);
      await saveEntryMeta(agent.agentName, snapshot);
    }
    // The copy is damaged, so the files from before the move are all that is left.
    else unbindCloudMemory(agent.agentName);
  }
  if (await hasRolloutWorkspace(root)) {
    await useWorkspace(agent);
    if (agent.use !== 'on' || agent.rejoin?.choice !== 'accepted') return;
    await rejoin(agent);
  }
  if (agent.use !== 'on') return;
  if (!migration.complete) {
    if (migration.choice?.state === 'skipped') {
      await migration.undo();
      return;
    }
    if (migration.choice?.state !== 'accepted' && (await hasMigrationSource(awarenessDir))) {
      if (!migration.choice) askConsent();
      return;
    }
    await migrate(agent);
  }
  await finishChoice(agent);
  await service.readable();
  await bindCloud(agent);
  // Earlier memory is enough to go on with, but a failure is reported and tried again.
  await service.refresh(true);
}

/** Keeps the importance and age of entries that other devices have written. */
async function saveEntryMeta(agentName: string, { records }: CloudSnapshot): Promise<void> {
  for (const { scope, memory, metadata, created_at: createdAt } of records) {
    if (scope !== 'memory' && scope !== 'user') continue;
    const importance = importanceSchema.catch('normal').parse(metadata.importance);
    await setEntryMeta(agentName, memory, { importance, createdAt }, scope);
  }
}

async function bindCloud(agent: ActiveCloudAgent): Promise<void> {
  const { service } = agent;
  if (agent.boundTo === 'cloud') return;
  bindCloudProjection(agent, service);
  agent.boundTo = 'cloud';
  await publishCloudMemory(agent, service.store.snapshot()!);
}

async function useWorkspace(agent: ActiveCloudAgent): Promise<void> {
  const { root } = agent.service.store;
  const { files } = await openRolloutWorkspace(root);
  agent.rejoin = { choice: (await readRejoinChoice(root)) ?? 'waiting' };
  if (agent.boundTo === 'workspace') return;
  bindWorkspace(agent, files);
  agent.boundTo = 'workspace';
}

async function rejoin(agent: ActiveCloudAgent): Promise<void> {
  const { agentName, service, lease } = agent;
  const { files } = await openRolloutWorkspace(service.store.root);
  try {
    const closeSource = () => closeMemoryDirectory(agentName, files);
    await rejoinCloudMemory({ agentName, service, lease, closeSource });
    agent.rejoin = undefined;
  } catch (error) {
    agent.isTooLarge = isTooLarge(error);
    if (isFinalFailure(error)) {
      await saveRejoinChoice(service.store.root, 'failed', lease);
      agent.rejoin = { choice: 'failed' };
    }
    throw error;
  }
}

async function migrate(agent: ActiveCloudAgent): Promise<void> {
  const { migration } = agent;
  try {
    await migration.run();
  } catch (error) {
    agent.isTooLarge = isTooLarge(error);
    const { choice } = migration;
    if (isFinalFailure(error) && choice) await migration.setChoice({ ...choice, state: 'failed' });
    throw error;
  }
}

function isTooLarge(error: unknown): boolean {
  return error instanceof CloudMemoryError && error.code === 'CAPACITY_EXCEEDED';
}

/** Switches the memory on if the user has agreed to the move for that. */
async function finishChoice({ migration, lease }: ActiveCloudAgent): Promise<void> {
  const { choice } = migration;
  if (!choice?.enableOnCompletion) return;
  lease.assertCurrent();
  updateAwarenessSettings({ awarenessEnabled: true });
  await migration.setChoice({ ...choice, enableOnCompletion: false });
}
