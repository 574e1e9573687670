import * as z from 'zod';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { readRequest } from '../../capability-requests.ts';
import {
  type AgentResponse,
  type AgentResponseStatus,
  isTerminalStatus,
} from '../../response-model.ts';

/** A summary covers this many of the latest responses. */
export const summarizedResponses = 12;
const maxEvidenceLength = 48_000;
const maxItemLength = 8000;

function text(maxLength: number, message: string) {
  return z
    .string(message)
    .max(maxLength, message)
    .refine((value) => value.trim() !== '', message);
}

function list(name: string) {
  const message = `Summary ${name} is invalid`;
  return z.array(text(2000, message), message).max(20, message);
}

const date = z
  .string('Summary timestamp is invalid')
  .refine((value) => !Number.isNaN(Date.parse(value)), 'Summary timestamp is invalid');

const summarySchema = z.strictObject({
  overview: text(4000, 'Summary overview is invalid'),
  goal: z.string('Summary goal is invalid').max(4000, 'Summary goal is invalid'),
  completed: list('completed'),
  nextSteps: list('nextSteps'),
  artifacts: list('artifacts'),
  sourceResponseId: text(256, 'Summary sourceResponseId is invalid'),
  sourceVersion: text(128, 'Summary sourceVersion is invalid'),
  updatedAt: date,
});

/** What a model has written about a session, and about which state of it. */
export type SessionSummary = z.infer<typeof summarySchema>;

export function readSessionSummary(value: unknown): SessionSummary {
  return readRequest(summarySchema, value);
}

const storedSummarySchema = z.object({
  overview: z.string(),
  goal: z.string(),
  completed: z.array(z.string()),
  nextSteps: z.array(z.string()),
  artifacts: z.array(z.string()),
  sourceResponseId: z.string(),
  sourceVersion: z.string(),
  updatedAt: z.string(),
});

/** Reads a summary back. Throws `STORAGE_CORRUPTED` with the message if it is damaged. */
export function readStoredSummary(value: unknown, message: string): SessionSummary {
  const { data } = storedSummarySchema.safeParse(value);
  if (data) return data;
  throw new AgentCapabilityError('STORAGE_CORRUPTED', message);
}

export interface SummaryEvidence {
  readonly id: string;
  readonly role: 'user' | 'assistant';
  readonly text: string;
}

/** What a summary is written from. */
export interface SummarySource {
  /** Changes whenever a summarised response does. */
  readonly sourceVersion: string;
  readonly sourceResponseId: string;
  readonly previousSummary: SessionSummary | null;
  readonly evidence: readonly SummaryEvidence[];
}

/** Throws unless a summary was written from this source. */
export function assertSummarizes(
  { sourceVersion, sourceResponseId }: SessionSummary,
  source: Pick<SummarySource, 'sourceVersion' | 'sourceResponseId'>,
  kind = '',
): void {
  const isSame =
    sourceVersion === source.sourceVersion && sourceResponseId === source.sourceResponseId;
  if (isSame) return;
  const message = `Summary source does not match the accepted ${kind}content version`;
  throw new AgentCapabilityError('INVALID_REQUEST', message);
}

/**
 * Shortens what was said in a session to what a model can read. Takes the newest response first and returns the oldest
 * first. Responses for which there is no room are not read at all.
 */
export function collectEvidence<Response>(
  newestFirst: readonly Response[],
  describe: (response: Response) => readonly SummaryEvidence[],
): readonly SummaryEvidence[] {
  const responses: SummaryEvidence[][] = [];
  let budget = maxEvidenceLength;
  for (const response of newestFirst) {
    const taken: SummaryEvidence[] = [];
    responses.unshift(taken);
    for (const item of describe(response)) {
      const shortened = item.text.slice(0, Math.min(maxItemLength, budget));
      if (shortened !== '') taken.push({ ...item, text: shortened });
      budget -= shortened.length;
      if (budget === 0) return responses.flat();
    }
  }
  return responses.flat();
}

/** Returns what the summary of a conversation is written from, or null while its agent answers or has said nothing. */
export function prepareDeskSessionSummary(
  responses: readonly AgentResponse[],
  readPreviousSummary: () => SessionSummary | null,
): SummarySource | null {
  const latest = responses.at(-1);
  if (!latest || !isTerminalStatus(latest.status)) return null;
  const summarized = responses.slice(-summarizedResponses);
  return {
    sourceVersion: digestResponses(summarized),
    sourceResponseId: latest.id,
    previousSummary: readPreviousSummary(),
    evidence: collectEvidence(summarized.toReversed(), describeResponse),
  };
}

export function digestResponses(responses: readonly AgentResponse[]): string {
  return canonicalJsonDigest(
    responses.map(({ id, status, latestSequenceNumber, input, output }) => [
      id,
      status,
      latestSequenceNumber,
      input,
      output,
    ]),
  );
}

function describeResponse({ id, input, output }: AgentResponse): readonly SummaryEvidence[] {
  const asked = input
    .flatMap((item) => (item.type === 'message' ? item.content : []))
    .flatMap((part) => (part.type === 'input_text' ? part.text : []));
  const answered = output
    .flatMap((item) => (item.type === 'message' ? item.content : []))
    .flatMap((part) => (part.type === 'output_text' ? part.text : []));
  return [
    { id: `${id}:user`, role: 'user', text: asked.join('\n') },
    { id, role: 'assistant', text: answered.join('\n') },
  ];
}

/** What the latest response of a session asks of the user. */
export interface SessionActivity {
  readonly responseId: string;
  readonly status: AgentResponseStatus;
  /** Names this state of the response. Whoever has read it says so with this text. */
  readonly version: string;
  readonly unread: boolean;
  readonly attention: 'interaction' | 'error' | 'unread' | null;
}

export function describeActivity(
  response: {
    readonly id: string;
    readonly status: AgentResponseStatus;
    readonly hasQuestion: boolean;
  },
  version: string,
  readVersion: string | null | undefined,
): SessionActivity {
  const { id: responseId, status, hasQuestion } = response;
  const unread = isTerminalStatus(status) && readVersion !== version;
  const hasFailed = status === 'failed' || status === 'incomplete';
  const attention = hasQuestion ? 'interaction' : hasFailed ? 'error' : unread ? 'unread' : null;
  return { responseId, status, version, unread, attention };
}
