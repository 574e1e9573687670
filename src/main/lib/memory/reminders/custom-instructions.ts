import path from 'node:path';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { CodedError } from '#shared/errors.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { writeAwarenessFile } from '../store/awareness-writer.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { readTextFile } from '../store/text-file.ts';
import { AGENTS_BYTE_LIMIT } from './bootstrap-files.ts';
import {
  createReview,
  isReviewEnabled,
  readReview,
  safetySession,
  writeReview,
} from './instructions-review.ts';

export async function saveCustomInstructions(content: string): Promise<void> {
  await saveLocalInstructions(getInstructionsFile(), content, new AwarenessIdentityContext());
}

/** Saves the custom instructions and, if the cloud reviews them, a record that they still need a review. */
export async function saveLocalInstructions(
  file: string,
  content: string,
  identity: AwarenessIdentityContext,
): Promise<void> {
  if (Buffer.byteLength(content) > AGENTS_BYTE_LIMIT) {
    const message = 'Custom instructions exceed the file size limit';
    throw new CodedError('MEMORY_FILE_TOO_LARGE', { message });
  }
  identity.assertCurrent();
  const current = readTextFile(file);
  if (current === content) return;
  const currentReview = readReview(file, current);
  if (isReviewEnabled()) {
    const session = safetySession('save');
    if (!session) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    await writeReview(file, createReview(content, current, currentReview, session), identity);
  } else {
    const earlierReview = readReview(file, content);
    if (earlierReview) {
      // Without a review, a record of the same text must not make these instructions look reviewed.
      const next = currentReview?.id === earlierReview.id ? null : currentReview;
      await writeReview(file, next, identity);
    }
  }
  await writeAwarenessFile(file, content, identity);
}

function getInstructionsFile(): string {
  return path.join(getAwarenessDir(), 'AGENTS.md');
}
