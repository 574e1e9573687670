import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { CloudMemoryStatus } from '#shared/memory/awareness-records.ts';
import {
  isAwarenessEffectivelyEnabled,
  isAwarenessRuntimeAllowed,
  readAwarenessSettingsSnapshot,
} from '../../awareness-settings.ts';
import { DEFAULT_AGENT_NAME, getAwarenessDir } from '../../store/awareness-paths.ts';
import { CloudMemoryError, isCloudFailure } from '../errors.ts';
import { hasMigrationArchive } from '../migration/archive.ts';
import { hasMigrationSource } from '../migration/local-source.ts';
import { hasRolloutWorkspace, saveRejoinChoice } from '../migration/rollout-workspace.ts';
import { type CloudAccount, getCloudMemoryRoot, statIfExists } from '../replica/account-root.ts';
import type { ActiveCloudMemory } from './active-cloud-memory.ts';
import type { ActiveCloudAgent } from './activation.ts';

interface Deps {
  active: ActiveCloudMemory;
  captureAccount: () => CloudAccount | undefined;
}

/** Asks the user whether the memory may move to the cloud. */
export async function promptMemoryMigrationConsent(shell = getShell()): Promise<boolean> {
  const choice = await shell.dialogs.message(null, {
    kind: 'info',
    text: t('memoryMigration.consentTitle'),
    detail: t('memoryMigration.consentDetail'),
    buttons: [t('memoryMigration.consentAccept'), t('memoryMigration.consentLater')],
    cancel: 1,
  });
  return choice === 0;
}

/** Tells where the move of the memory to the cloud stands, and carries out the user's decisions about it. */
export class CloudMemoryMigrations {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether this device has ever used the account's cloud memory. */
  async hasCloudHistory(agentName: string, baseUrl: string): Promise<boolean> {
    const account = this.#deps.captureAccount();
    if (!account) return false;
    const root = getCloudMemoryRoot(getAwarenessDir(agentName), { ...account, baseUrl });
    return (
      (await statIfExists(`${root}/CURRENT`)) !== undefined ||
      (await hasMigrationArchive(root)) ||
      (await hasRolloutWorkspace(root))
    );
  }

  /** Returns whether the memory of a user who has it switched off would have to move before it is switched on. */
  async isCloudMemoryMigrationConsentPending(): Promise<boolean> {
    const { active, captureAccount } = this.#deps;
    const account = captureAccount();
    const isPossible = isAwarenessRuntimeAllowed() && active.getPolicy().enabled;
    if (!isPossible || !account || readAwarenessSettingsSnapshot().awarenessEnabled) return false;
    try {
      const directory = getAwarenessDir();
      const root = getCloudMemoryRoot(directory, account);
      const agent = active.get(DEFAULT_AGENT_NAME);
      if (agent?.service.store.root === root) {
        return !agent.migration.complete && !agent.migration.choice?.useCloud;
      }
      if (await hasMigrationArchive(root)) return false;
      if (await statIfExists(`${root}/migration-choice.json`)) return true;
      return (
        !(await this.hasCloudHistory(DEFAULT_AGENT_NAME, account.baseUrl)) &&
        (await hasMigrationSource(directory))
      );
    } catch {
      return true;
    }
  }

  /** Returns the status that pages show. */
  async getCloudMemoryMigrationStatus(): Promise<CloudMemoryStatus['status']> {
    const { active } = this.#deps;
    if (!active.getPolicy().enabled || !isAwarenessRuntimeAllowed()) return 'none';
    const agent = await active.prepare(DEFAULT_AGENT_NAME);
    if (!agent) return 'none';
    await active.refreshUse(agent).catch((error: unknown) => {
      // An unreachable service does not change what the account may use.
      if (!isCloudFailure(error)) throw error;
    });
    if (agent.use !== 'on') return 'none';
    if (agent.rejoin) return agent.rejoin.choice === 'accepted' ? 'syncing' : agent.rejoin.choice;
    const { migration } = agent;
    if (migration.requiresOwnershipConfirmation) return 'none';
    if (migration.complete) return 'completed';
    const state = migration.choice?.state ?? 'waiting';
    return state === 'accepted' ? 'syncing' : state;
  }

  async describe(): Promise<CloudMemoryStatus> {
    const status = await this.getCloudMemoryMigrationStatus();
    const agent = this.#deps.active.get(DEFAULT_AGENT_NAME);
    return {
      status,
      isActive: agent?.boundTo === 'cloud',
      isTooLarge: agent?.isTooLarge ?? false,
      lastSyncedAt: agent?.service.syncedAt ?? null,
    };
  }

  /** Asks for consent and starts the move. Returns false if the user wants to decide later. */
  async start(): Promise<boolean> {
    const agent = await this.#requireAgent();
    if (!(await promptMemoryMigrationConsent())) return false;
    await this.authorizeMigration(agent);
    return true;
  }

  /** Asks once by itself. After "later" the user finds the question in the settings. */
  async askOnce(agent: ActiveCloudAgent): Promise<void> {
    if (!isAwarenessEffectivelyEnabled() || agent.migration.choice) return;
    if (agent.migration.requiresOwnershipConfirmation) return;
    const choice = { state: 'waiting', useCloud: false, enableOnCompletion: false } as const;
    await agent.migration.setChoice(choice);
    if (await promptMemoryMigrationConsent()) await this.authorizeMigration(agent);
  }

  async authorizeMigration(agent: ActiveCloudAgent): Promise<void> {
    const { migration, service } = agent;
    if (migration.requiresOwnershipConfirmation) {
      throw new CloudMemoryError('MIGRATION_OWNERSHIP_UNVERIFIED', { status: 409 });
    }
    if (agent.rejoin) {
      await saveRejoinChoice(service.store.root, 'accepted', agent.lease);
      agent.rejoin = { choice: 'accepted' };
    } else {
      const useCloud = migration.choice?.useCloud ?? false;
      const isOff = !readAwarenessSettingsSnapshot().awarenessEnabled;
      await migration.setChoice({
        state: 'accepted',
        useCloud,
        enableOnCompletion: !useCloud && isOff,
      });
    }
    agent.attempt = 0;
    agent.retryAt = undefined;
    this.#deps.active.schedule(agent, 'migration_confirmed');
  }

  /** Takes over what the cloud has. The local memory stays in an archive. */
  async useCloud(): Promise<void> {
    const agent = await this.#requireAgent();
    if (agent.rejoin) {
      await this.#deps.active.discardWorkspace(agent);
      return;
    }
    const choice = { state: 'accepted', useCloud: true, enableOnCompletion: false } as const;
    await agent.migration.setChoice(choice);
    await this.authorizeMigration(agent);
  }

  /** Resolves when the service has been asked for news. */
  async syncNow(): Promise<void> {
    await this.#deps.active.synchronise(await this.#requireAgent(), 'user');
  }

  /** Leaves the memory on this device. */
  async skip(): Promise<void> {
    const agent = await this.#requireAgent();
    if (agent.rejoin) {
      await saveRejoinChoice(agent.service.store.root, 'skipped', agent.lease);
      agent.rejoin = { choice: 'skipped' };
    } else if (!agent.migration.complete) {
      const choice = { state: 'skipped', useCloud: false, enableOnCompletion: false } as const;
      await agent.migration.setChoice(choice);
    }
  }

  async #requireAgent(): Promise<ActiveCloudAgent> {
    const agent = getChatIdentityScope() && (await this.#deps.active.prepare(DEFAULT_AGENT_NAME));
    if (!agent) throw new CloudMemoryError('CLOUD_MEMORY_DISABLED', { status: 403 });
    return agent;
  }
}
