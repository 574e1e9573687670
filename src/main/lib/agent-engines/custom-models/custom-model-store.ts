import { and, eq } from 'drizzle-orm';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import * as z from 'zod';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { updateSetting } from '#main/lib/data/settings/settings.ts';
import { byokCustomModels, type CustomModelRow } from './schema.ts';

type CustomModelFields = Omit<typeof byokCustomModels.$inferInsert, 'key' | 'identityKey'>;

/** The keys of removed models that background tasks may still have. */
export const removedModelsSetting = defineSetting<string[]>({
  key: 'internal:removedModels',
  schema: z.array(z.string()),
  default: [],
  scope: 'identity',
});

/** Returns the current identity's models, oldest first. Keys are time-ordered. */
export function listByokCustomModels(): CustomModelRow[] {
  const rows = getDatabase().select().from(byokCustomModels).where(isOwned());
  return rows.orderBy(byokCustomModels.key).all();
}

export function getByokCustomModel(key: string): CustomModelRow | undefined {
  return getDatabase().select().from(byokCustomModels).where(isOwned(key)).get();
}

export function insertByokCustomModel(key: string, fields: CustomModelFields): void {
  const row = { ...fields, key, identityKey: currentIdentityKey() };
  getDatabase().insert(byokCustomModels).values(row).run();
}

/** Returns false if the current identity has no such model. */
export function updateByokCustomModel(key: string, fields: CustomModelFields): boolean {
  const change = { ...fields, updatedAt: new Date() };
  return getDatabase().update(byokCustomModels).set(change).where(isOwned(key)).run().changes > 0;
}

export function deleteByokCustomModel(key: string): void {
  const { changes } = getDatabase().delete(byokCustomModels).where(isOwned(key)).run();
  if (changes > 0) updateSetting(removedModelsSetting, (keys) => [...keys, key]);
}

function isOwned(key?: string) {
  return and(
    eq(byokCustomModels.identityKey, currentIdentityKey()),
    key === undefined ? undefined : eq(byokCustomModels.key, key),
  );
}

/** Throws if the caller works for an identity that is no longer the active one. */
function currentIdentityKey(): string {
  return captureLocalIdentityScope(getChatIdentityScope()).identityKey;
}
