import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { extractAnnotationSubmission } from '#shared/messages/annotations/submission.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';

/** An input as a caller submits it. It gets a message id on acceptance if it has none. */
export type SubmittedTurnInput = Omit<TurnInputParams, 'userMessageId'> & {
  userMessageId?: string;
};

const sources: readonly TurnInputSource[] = [
  'nkapp-view',
  'nkapp',
  'desktop',
  'im',
  'remote-control',
  'mobile-remote',
  'mcp',
  'system',
  'cron',
];
const agentToolEntrySources = ['desktop', 'im', 'cron'] as const;

/** Gives an input its message id and source. An unknown source becomes "system". */
export function identifyTurnInput(
  params: SubmittedTurnInput,
  source: string | undefined,
): TurnInputParams & { turnInputSource: TurnInputSource } {
  const agentToolEntrySource = agentToolEntrySources.find((known) => known === source);
  return {
    ...params,
    userMessageId: params.userMessageId ?? randomUUID(),
    turnInputSource: sources.find((known) => known === source) ?? 'system',
    agentToolEntrySource,
  };
}

// The mark is kept in memory and keyed by the list itself, so that no page can forge it.
const checkedParts = new WeakSet<readonly UserMessagePart[]>();

/** Records that these parts passed the annotation check. */
export function markCheckedAnnotationInput(parts: readonly UserMessagePart[]): void {
  checkedParts.add(parts);
}

/** Throws if the input carries annotations that are malformed or did not pass the annotation check. */
export function assertApprovedAnnotationSubmission({
  userMessageParts: parts,
}: SubmittedTurnInput): void {
  if (!parts?.some(({ type }) => type.startsWith('data-annotation'))) return;
  if (!checkedParts.has(parts)) {
    const reason = 'Annotation input requires the checked submission workflow';
    throw new AgentCapabilityError('INVALID_REQUEST', reason);
  }
  extractAnnotationSubmission(parts);
}
