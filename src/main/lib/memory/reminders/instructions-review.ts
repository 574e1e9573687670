import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorName } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  getCloudMemoryAccess,
  type InstructionsReviewAccount,
  type InstructionsReviewService,
} from '../cloud-memory-access.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { writeAwarenessFile } from '../store/awareness-writer.ts';
import type { AwarenessIdentityContext } from '../store/identity-context.ts';
import { readTextFile } from '../store/text-file.ts';

const recordSchema = z.object({
  id: z.string(),
  /** The digest of the instructions that the record belongs to. */
  digest: z.string(),
  source: z.string(),
  userId: z.string(),
  orgId: z.string(),
  action: z.enum(['create', 'update']),
  submitted: z.boolean(),
  cleared: z.boolean(),
  /** The record of the instructions that were replaced. */
  get previous() {
    return recordSchema.nullable();
  },
});
export type InstructionsReviewRecord = z.infer<typeof recordSchema>;

export interface SafetySession extends InstructionsReviewAccount {
  source: string;
  service: InstructionsReviewService;
}

const log = createCategoryLogger('InstructionsReview');

/** Returns the account and the address for the cloud's review, or undefined if instructions are not reviewed. */
export function safetySession(mode: 'submit' | 'save' = 'submit'): SafetySession | undefined {
  if (!isReviewEnabled()) return undefined;
  const service = getCloudMemoryAccess().instructionsReview;
  const account = service?.getAccount(mode);
  const source = service?.getBaseUrl();
  if (!service || !account || !source || !isPlainHttpsUrl(source)) return undefined;
  return { ...account, source, service };
}

export function isReviewEnabled(): boolean {
  const access = getCloudMemoryAccess();
  const source = access.instructionsReview?.getBaseUrl();
  return access.getRolloutPolicy().enabled && source !== undefined && isPlainHttpsUrl(source);
}

/** Returns the file that holds the review record of the instructions. */
export function sidecar(instructionsFile: string): string {
  return path.join(path.dirname(instructionsFile), `.${path.basename(instructionsFile)}.review`);
}

/** Returns the record that belongs to the content, also if it was replaced since. */
export function readReview(
  instructionsFile: string,
  content: string | undefined,
): InstructionsReviewRecord | null {
  if (content === undefined) return null;
  const stored = parseJson(readTextFile(sidecar(instructionsFile)) ?? 'null');
  const digest = sha256Hex(content);
  let record = recordSchema.safeParse(stored).data ?? null;
  while (record && record.digest !== digest) record = record.previous;
  return record;
}

export function createReview(
  content: string,
  current: string | undefined,
  previous: InstructionsReviewRecord | null,
  { source, userId, orgId }: SafetySession,
): InstructionsReviewRecord {
  return {
    id: randomUUID(),
    digest: sha256Hex(content),
    source,
    userId,
    orgId,
    action: current === undefined ? 'create' : 'update',
    // Blank instructions need no review.
    submitted: content.trim() === '',
    cleared: false,
    // One earlier record is enough to return to the instructions before.
    previous: previous && { ...previous, previous: null },
  };
}

export async function writeReview(
  instructionsFile: string,
  record: InstructionsReviewRecord | null,
  identity: AwarenessIdentityContext,
): Promise<void> {
  await writeAwarenessFile(sidecar(instructionsFile), JSON.stringify(record), identity);
}

/** Sends instructions that have not been reviewed yet. While the service is unreachable, they stay pending. */
export async function refreshLocalInstructionsSafety(
  agentName: string,
  identity: AwarenessIdentityContext,
): Promise<void> {
  const session = safetySession();
  if (!session) return;
  const file = path.join(getAwarenessDir(agentName), 'AGENTS.md');
  const content = readTextFile(file);
  const record = readReview(file, content);
  const isOwn =
    record?.source === session.source &&
    record.userId === session.userId &&
    record.orgId === session.orgId;
  if (!content || !record || !isOwn || record.submitted) return;
  try {
    const { id, source, action } = record;
    const { cleared } = await session.service.submit({ id, source, action, content });
    identity.assertCurrent();
    await writeReview(file, { ...record, submitted: true, cleared }, identity);
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    identity.assertCurrent();
    log.warn('Failed to submit the custom instructions', { errorName: errorName(error) });
  }
}

function isPlainHttpsUrl(text: string): boolean {
  const url = URL.parse(text);
  return url?.protocol === 'https:' && !url.username && !url.password && !url.search && !url.hash;
}
