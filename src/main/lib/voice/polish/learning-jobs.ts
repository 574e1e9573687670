import { randomUUID } from 'node:crypto';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { VoiceEdit } from '#shared/voice/voice-words.ts';

export type InputSnapshot = Readonly<VoiceEdit>;

/** Allows one job to save what it has learned, until a newer edit of the same text replaces it. */
export interface VoiceLearningLease {
  readonly scopeKey: string;
  readonly revision: number;
  readonly learningId: string;
  readonly digest: string;
  readonly signal: AbortSignal;
  readonly snapshot: InputSnapshot;
}

type Start =
  | { accepted: true; lease: VoiceLearningLease }
  | { accepted: false; reason: 'empty_text' | 'unchanged' | 'missing_scope' | 'duplicate' };

interface LearningState {
  identityScope: LocalIdentityScope;
  revision: number;
  learningId: string;
  digest: string;
  snapshot: InputSnapshot;
  controller: AbortController;
  updatedAt: number;
  settledAt?: number;
}

const SETTLED_TTL_MS = 10 * 60_000;
export const MAX_SCOPES = 32;

const stateByScope = new Map<string, LearningState>();

export function createInputSnapshot(input: VoiceEdit): InputSnapshot {
  return Object.freeze({
    rawText: normalizeOptionalText(input.rawText),
    insertedText: normalizeText(input.insertedText),
    finalText: normalizeText(input.finalText),
    source: input.source,
    sessionId: normalizeOptionalText(input.sessionId),
    subChatId: normalizeOptionalText(input.subChatId),
    targetAppName: normalizeOptionalText(input.targetAppName),
  });
}

/** Starts to learn from an edit and ends the job of an earlier edit of the same text. */
export function beginVoiceLearningJob(input: VoiceEdit): Start {
  const identityScope = requireChatIdentityScope();
  if (input.subChatId) assertSubChatIdentityAccess(input.subChatId, identityScope);
  const snapshot = createInputSnapshot(input);
  const { insertedText, finalText } = snapshot;
  if (insertedText === '' || finalText === '') return { accepted: false, reason: 'empty_text' };
  if (insertedText === finalText) return { accepted: false, reason: 'unchanged' };
  const scopeKey = resolveScopeKey(snapshot);
  if (scopeKey === undefined) return { accepted: false, reason: 'missing_scope' };

  const now = Date.now();
  prune(now);
  const digest = buildDigest(snapshot, scopeKey);
  const previous = stateByScope.get(scopeKey);
  if (previous?.digest === digest && isIdentityHostScopeCurrent(previous.identityScope)) {
    previous.updatedAt = now;
    return { accepted: false, reason: 'duplicate' };
  }
  previous?.controller.abort();
  const controller = new AbortController();
  const job = {
    revision: (previous?.revision ?? 0) + 1,
    learningId: randomUUID(),
    digest,
    snapshot,
  };
  stateByScope.set(scopeKey, { ...job, identityScope, controller, updatedAt: now });
  prune(now);
  const lease = Object.freeze({ ...job, scopeKey, signal: controller.signal });
  return { accepted: true, lease };
}

/** Returns whether the job may still save. With `input`, it must also be the edit that the job began with. */
export function isVoiceLearningJobCurrent(lease: VoiceLearningLease, input?: VoiceEdit): boolean {
  const { scopeKey, revision, learningId, digest, signal, snapshot } = lease;
  const state = stateByScope.get(scopeKey);
  return (
    !signal.aborted &&
    state !== undefined &&
    isIdentityHostScopeCurrent(state.identityScope) &&
    state.revision === revision &&
    state.learningId === learningId &&
    state.digest === digest &&
    state.snapshot === snapshot &&
    state.controller.signal === signal &&
    buildDigest(snapshot, scopeKey) === digest &&
    (input === undefined || buildDigest(createInputSnapshot(input), scopeKey) === digest)
  );
}

/** Keeps the finished job for a while, so that the same edit is not learned again. */
export function finishVoiceLearningJob({ scopeKey, learningId }: VoiceLearningLease): void {
  const state = stateByScope.get(scopeKey);
  if (state?.learningId === learningId) state.settledAt = Date.now();
}

function prune(now: number): void {
  for (const [key, { settledAt }] of stateByScope) {
    if (settledAt !== undefined && now - settledAt > SETTLED_TTL_MS) stateByScope.delete(key);
  }
  const oldestFirst = Array.from(stateByScope).toSorted(
    ([, a], [, b]) => a.updatedAt - b.updatedAt,
  );
  for (const [key, { controller }] of oldestFirst.slice(
    0,
    Math.max(0, stateByScope.size - MAX_SCOPES),
  )) {
    controller.abort();
    stateByScope.delete(key);
  }
}

function resolveScopeKey({ source, sessionId, subChatId }: InputSnapshot): string | undefined {
  const id = sessionId ?? subChatId;
  return id && `${source}:${id}`;
}

function buildDigest(snapshot: InputSnapshot, scopeKey: string): string {
  return canonicalJsonDigest([scopeKey, snapshot]);
}

function normalizeText(text: string): string {
  return text.normalize('NFC').trim();
}

function normalizeOptionalText(text: string | undefined): string | undefined {
  return normalizeText(text ?? '') || undefined;
}
