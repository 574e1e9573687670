import type { Stats } from 'node:fs';
import path from 'node:path';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { resolveClaimTargetPathSync } from '#main/lib/system/claim-files/claim-target.ts';
import { claimPathKey, physicalPath } from '#main/lib/system/claim-files/path-key.ts';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { listMediaFiles, visitParts } from '#shared/messages/part-references.ts';
import { isNumberedJobRoot } from '../paths/path-layout.ts';
import { pathManager } from '../paths/path-manager.ts';
import { readIdentityStartupRoots } from '../paths/startup-roots.ts';

// A migration that changes the old data in place gives each chat copies of the files that it used from other folders. They
// go with the chat, so a message must not begin to refer to them while that happens.

/** The folder with these files, in that of the chat. */
export const PRIVATE_REFERENCES_DIRECTORY = '.migration-references';

interface MessageRow {
  parts: unknown;
  metadata: unknown;
}

/** How many deletions are in progress, by the folder. */
const deletions = new Map<string, number>();

/** Marks the folders as being deleted while the operation runs. */
export async function withChatPrivateReferenceDeletion<Result>(
  roots: readonly string[],
  operation: () => Promise<Result>,
): Promise<Result> {
  const keys = [...new Set(roots.map((root) => claimPathKey(root)))];
  const add = (change: number): void => {
    for (const key of keys) {
      const count = (deletions.get(key) ?? 0) + change;
      if (count > 0) deletions.set(key, count);
      else deletions.delete(key);
    }
  };
  add(1);
  try {
    return await operation();
  } finally {
    add(-1);
  }
}

/** Returns the folder with the private files of a chat, if the reference leads there or to the chat's folder itself. */
export function chatPrivateReferenceRoot(reference: string): string | null {
  const sdkRoot = readIdentityStartupRoots()?.roots.sdkRoot;
  const file = fromFileUri(reference);
  if (!sdkRoot || !isNumberedJobRoot(sdkRoot) || !path.isAbsolute(file)) return null;
  const workspaces = pathManager.getChatWorkspacePath(getChatIdentityScope()?.identityKey);
  const relative = path.relative(physicalPath(workspaces), physicalPath(file));
  const [chatId = '', directory = PRIVATE_REFERENCES_DIRECTORY] = relative.split(path.sep);
  const isInside = chatId !== '' && chatId !== '..' && !path.isAbsolute(relative);
  if (!isInside || directory !== PRIVATE_REFERENCES_DIRECTORY) return null;
  return path.join(workspaces, chatId, PRIVATE_REFERENCES_DIRECTORY);
}

/**
 * Throws if a message begins to refer to private files that are gone or being deleted. What it referred to before is not
 * checked again, unless it was missing then.
 */
export function assertChatPrivateReferenceCommit(
  row: MessageRow,
  readPrevious: () => MessageRow | undefined,
): void {
  // Every other installation has no such files.
  if (!isNumberedJobRoot(readIdentityStartupRoots()?.roots.sdkRoot ?? '')) return;
  const entries = readEntries(row);
  if (entries.size === 0) return;
  const previous = readPrevious();
  const known = readEntries(previous);
  const before = structuredReferences(previous);
  const after = structuredReferences(row);
  for (const [key, root] of entries) {
    const isRevived = before.missing.has(key) && after.liveAttachments.has(key);
    if (after.missing.has(key) || (known.has(key) && !isRevived)) continue;
    if (deletions.has(claimPathKey(root))) throw new CodedError('CHAT_PRIVATE_REFERENCE_DELETING');
    // The chat's folder may be referred to before it has private files.
    assertAvailable(root, key !== claimPathKey(path.dirname(root)));
  }
}

/** Returns which files a message marks as missing, and which it has attached. */
function structuredReferences(row: MessageRow | undefined) {
  const missing = new Set<string>();
  const liveAttachments = new Set<string>();
  const add = (references: readonly unknown[], keys: Set<string>): void => {
    for (const reference of references) {
      if (typeof reference === 'string') keys.add(toKey(reference));
    }
  };
  const open = [parse(row?.parts), parse(row?.metadata)];
  while (open.length > 0) {
    const value = open.pop();
    if (typeof value === 'object' && value !== null) open.push(...Object.values(value));
    if (!isRecord(value)) continue;
    const { type, data, filePath, url, migrationStatus, migrationMissingFiles } = value;
    if (Array.isArray(migrationMissingFiles)) add(migrationMissingFiles, missing);
    if (migrationStatus === 'source_missing') add([filePath, url], missing);
    const isAttachment = type === 'data-file' || type === 'data-image';
    if (isAttachment && isRecord(data) && data.migrationStatus !== 'source_missing') {
      add(listMediaFiles(data), liveAttachments);
    }
  }
  return { missing, liveAttachments };
}

/** Returns the folders of the private files that a message refers to, by the references. */
function readEntries(row: MessageRow | undefined): Map<string, string> {
  const entries = new Map<string, string>();
  visitParts(parse(row?.parts), (reference) => {
    const root = chatPrivateReferenceRoot(reference);
    if (root !== null) entries.set(toKey(reference), root);
  });
  return entries;
}

function assertAvailable(root: string, isRequired: boolean): void {
  const refuse = (cause?: unknown): never => {
    throw new CodedError('CHAT_PRIVATE_REFERENCE_UNAVAILABLE', { cause });
  };
  try {
    const assertEntry = (found: Stats) => found.isDirectory() || refuse();
    resolveClaimTargetPathSync({ path: root, isRequired, assertEntry, assertDestination: refuse });
  } catch (error) {
    refuse(error);
  }
}

function toKey(reference: string): string {
  return claimPathKey(fromFileUri(reference));
}

function parse(value: unknown): unknown {
  return typeof value === 'string' ? parseJson(value) : value;
}
