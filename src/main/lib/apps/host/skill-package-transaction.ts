import { lstat, mkdtemp, readdir, readFile, rm, rmdir } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory, writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { unlessMissing } from '#main/lib/system/unless-missing.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Names in `skills` the package operation whose skills are there, and in a transaction the one that it commits. */
export const receiptFile = '.skill-package.json';
const transactionDirectory = '.skill-package-transaction';
const preparePrefix = '.skill-package-prepare-';

export interface PackageIdentity {
  readonly appId: string;
  readonly installationId: string;
  readonly packageOperationId: string;
}

/** Creates a folder in which a set of skills is prepared. Removes what a crash has left of earlier ones. */
export async function createPreparation(host: string): Promise<string> {
  for (const name of await readdir(host)) {
    if (name.startsWith(preparePrefix)) await rm(path.join(host, name), { recursive: true });
  }
  return mkdtemp(path.join(host, preparePrefix));
}

/** Replaces the skills by those in the folder "skills" of a preparation: after a crash, the old or the new set is there. */
export async function commitPreparation(
  host: string,
  preparation: string,
  identity: PackageIdentity,
): Promise<void> {
  await writeReceipt(path.join(preparation, 'skills'), identity);
  await writeReceipt(preparation, identity);
  await syncDirectory(preparation);
  // The transaction appears with all its parts.
  await renameWithRetry(preparation, path.join(host, transactionDirectory));
  await syncDirectory(host);
  await finishTransaction(host);
}

/** Tests whether the skills are those of this package operation. */
export async function isCommitted(skills: string, identity: PackageIdentity): Promise<boolean> {
  return isSameReceipt(await readReceipt(skills), identity);
}

/** Completes a transaction from whichever step a crash has left it at. */
export async function finishTransaction(host: string): Promise<void> {
  const transaction = path.join(host, transactionDirectory);
  const entries = await unlessMissing(readdir(transaction));
  if (!entries) return;
  if (entries.length === 0) return rmdir(transaction);
  const receipt = await readReceipt(transaction);
  if (!receipt) throw new Error('Skill package transaction receipt is missing');
  const [live, prepared, previous] = [
    path.join(host, 'skills'),
    path.join(transaction, 'skills'),
    path.join(transaction, 'previous'),
  ];
  if (entries.includes('skills')) {
    if (!isSameReceipt(await readReceipt(prepared), receipt)) {
      throw new Error('Prepared Skill package receipt does not match its transaction');
    }
    const isLive = (await unlessMissing(lstat(live))) !== undefined;
    if (entries.includes('previous') && isLive) {
      throw new Error('Skill package transaction has conflicting directories');
    }
    if (isLive) await renameWithRetry(live, previous);
    await renameWithRetry(prepared, live);
    await syncDirectory(host);
  } else if (!isSameReceipt(await readReceipt(live), receipt)) {
    throw new Error('Committed Skill package receipt does not match its transaction');
  }
  await rm(previous, { recursive: true, force: true });
  await rm(path.join(transaction, receiptFile));
  await rmdir(transaction);
}

async function readReceipt(directory: string): Promise<PackageIdentity | undefined> {
  const text = await unlessMissing(readFile(path.join(directory, receiptFile), 'utf8'));
  const receipt = text === undefined ? undefined : parseJson(text);
  return isRecord(receipt) && receipt.version === 1
    ? (receipt as unknown as PackageIdentity)
    : undefined;
}

function writeReceipt(directory: string, identity: PackageIdentity): Promise<void> {
  const { appId, installationId, packageOperationId } = identity;
  const receipt = { version: 1, appId, installationId, packageOperationId };
  return writeFileAtomic(path.join(directory, receiptFile), JSON.stringify(receipt));
}

function isSameReceipt(a: PackageIdentity | undefined, b: PackageIdentity): boolean {
  return (
    a?.appId === b.appId &&
    a.installationId === b.installationId &&
    a.packageOperationId === b.packageOperationId
  );
}
