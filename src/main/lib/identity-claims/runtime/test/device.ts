import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { bindSourceRoots } from '#main/lib/system/identity-startup/bind-source-roots.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { resolveIdentityIsolationStartup } from '#main/lib/system/identity-startup/isolation-flag.ts';
import { restoreIsolationFlag } from '#main/lib/system/identity-startup/published-job.ts';
import { BusinessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { testIdentityScope } from '#test/identity.ts';
import { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import { createSelectiveDatabaseOwner } from '#main/lib/selective-migration/legacy-database.ts';
import { UpdateMigrationGuard } from '#main/lib/selective-migration/update-guard.ts';
import type { OpenClaimComponent } from '../../components/component.ts';
import { readOldDatabase } from '../source-snapshot.ts';
import {
  MigrationRuntime,
  type MigrationRuntimeDeps,
  type MigrationStart,
} from '../migration-runtime.ts';

export const [me, company] = ['me', 'company'].map(
  (name) => testIdentityScope(name).identityKey,
) as [string, string];

const durability = createSelectiveDurability(() => {});

/** A computer on which all accounts once shared their data. */
export class OldDevice {
  readonly roots: { userData: string; sdkRoot: string };

  constructor(directory: string) {
    this.roots = {
      userData: path.join(directory, 'user-data'),
      sdkRoot: path.join(directory, '.agent'),
    };
    bindSourceRoots(this.roots);
  }

  get database(): string {
    return path.join(this.roots.userData, 'data/agents.db');
  }

  workspace(chatId: string): string {
    return path.join(this.roots.sdkRoot, 'workspace', chatId);
  }

  /** Writes chats with one file each. `template` is an empty database of the current format. */
  fill(template: string, chatIds: readonly string[]): void {
    mkdirSync(path.dirname(this.database), { recursive: true });
    cpSync(template, this.database);
    const { $client } = connectDatabase(this.database);
    const insert = $client.prepare(
      `INSERT INTO chats (id, name, worktree_path, created_at, updated_at) VALUES (?, ?, ?, 1, 1)`,
    );
    for (const id of chatIds) {
      mkdirSync(this.workspace(id), { recursive: true });
      writeFileSync(path.join(this.workspace(id), 'report.md'), `Report of ${id}`);
      insert.run(id, `Chat ${id}`, this.workspace(id));
    }
    $client.close();
  }

  listChats(): string[] {
    return this.#listIds('chats');
  }

  listTasks(): string[] {
    return this.#listIds('scheduled_tasks');
  }

  /** Does what a start does, and returns the migration of that start. */
  start(getDatabase: () => AppDatabase, overrides: Partial<MigrationRuntimeDeps> = {}) {
    restoreIsolationFlag(this.roots, durability);
    const startup = resolveIdentityIsolationStartup(this.roots);
    const store = new SelectiveEnvironmentStore(this.roots, durability, undefined, startup);
    store.initialize();
    const runtime = new MigrationRuntime({
      store,
      durability,
      getDatabase,
      components: { chats: openSampleChats },
      temporaryParent: path.join(this.roots.sdkRoot, 'migration'),
      admission: new BusinessAdmission(),
      updateGuard: new UpdateMigrationGuard(),
      ...overrides,
    });
    return { store, runtime };
  }

  #listIds(table: string): string[] {
    return readOldDatabase(
      this.roots.userData,
      (database) =>
        database.prepare(`SELECT id FROM ${table} ORDER BY id`).pluck().all() as string[],
    );
  }

  /** For a migration that changes the old database in place. */
  openDirectDatabase(): AppDatabase {
    return createSelectiveDatabaseOwner(this.roots.userData, { active: true, stage: 'phase7' })();
  }
}

/** Gives every second one to the company. */
export function divide(ids: readonly string[]): Record<string, string> {
  return Object.fromEntries(ids.map((id, index) => [id, index % 2 ? company : me]));
}

const toAssignments = (owners: Record<string, string>) =>
  Object.entries(owners).map(([id, identityKey]) => ({ id, identityKey }));

/** Gives the chats and scheduled tasks to their accounts. */
export function confirm(
  chats: Record<string, string>,
  tasks: Record<string, string> = {},
): MigrationStart {
  return {
    assertAuthorized() {},
    accountRef: null,
    createPlan: (facts) => ({
      version: 2,
      ...facts,
      accountRef: 'me',
      claimantIdentityKey: me,
      targetDigest: 'a'.repeat(64),
      targetIdentities: [me, company],
      chats: toAssignments(chats),
      tasks: toAssignments(tasks),
    }),
  };
}

interface SampleChat {
  id: string;
  name: string;
  worktree_path: string;
}

/** Takes over the chats' rows and folders, in the least possible way. */
export const openSampleChats: OpenClaimComponent = async (claim) => {
  const select = `SELECT id, name, worktree_path FROM chats ORDER BY id`;
  const all = claim.source.database.prepare<[], SampleChat>(select).all();
  const chats = all.filter(({ id }) => claim.chatIds.has(id));
  const digestOf = (name: string, report: string) => sha256Hex(JSON.stringify([name, report]));
  const targetOf = (id: string) => path.join(claim.directory('workspace'), id);
  const readReport = (directory: string) => readFileSync(path.join(directory, 'report.md'), 'utf8');
  const staged = new Map<string, string>();
  return {
    items: chats.map(({ id, name, worktree_path: directory }) => ({
      sourceKey: `chats/${id}`,
      digest: digestOf(name, readReport(directory)),
    })),
    copiedBytes: 0,
    async prepare() {
      for (const { id, worktree_path: directory } of chats) {
        claim.assertCurrent();
        const copy = claim.stage(targetOf(id));
        staged.set(id, copy);
        cpSync(directory, copy, { recursive: true });
        claim.advance();
        await new Promise(setImmediate);
      }
    },
    verify: async () => [],
    commit() {
      const write = claim.database.$client.prepare(
        claim.isDirect
          ? `UPDATE chats SET name = @name, identity_key = @owner, worktree_path = @path WHERE id = @id`
          : `INSERT INTO chats (id, name, identity_key, worktree_path, created_at, updated_at)
              VALUES (@id, @name, @owner, @path, 1, 1)`,
      );
      return chats.map(({ id, name }) => {
        write.run({ id, name, owner: claim.identityKey, path: targetOf(id) });
        return { sourceKey: `chats/${id}`, digest: digestOf(name, readReport(staged.get(id)!)) };
      });
    },
  };
};
