import type { GraphClient } from './graph-client.ts';
import { GraphError } from './graph-error.ts';

export interface BatchRequest {
  method: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  /** The path, with its query. */
  url: string;
  body?: unknown;
  headers?: Record<string, string>;
}

export type BatchOutcome = { ok: true; body: unknown } | { ok: false; error: GraphError };

interface BatchAnswer {
  responses: { id: string; status: number; body?: unknown }[];
}

const maxBatchSize = 20;

/** Sends independent requests together, 20 at a time. The outcomes have the order of the requests. */
export async function sendBatch(
  graph: GraphClient,
  requests: readonly BatchRequest[],
): Promise<BatchOutcome[]> {
  const outcomes: BatchOutcome[] = [];
  for (let start = 0; start < requests.length; start += maxBatchSize) {
    const part = requests.slice(start, start + maxBatchSize);
    outcomes.push(...(await sendPart(graph, part)));
  }
  return outcomes;
}

async function sendPart(
  graph: GraphClient,
  part: readonly BatchRequest[],
): Promise<BatchOutcome[]> {
  const { responses } = await graph.post<BatchAnswer>('/$batch', {
    requests: part.map(({ headers, ...request }, index) => ({
      id: String(index),
      ...request,
      headers: {
        Prefer: 'IdType="ImmutableId"',
        ...(request.body !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
    })),
  });
  const answers = new Map(responses.map((response) => [Number(response.id), response]));
  const outcomes: BatchOutcome[] = [];
  for (const [index, request] of part.entries()) {
    const answer = answers.get(index);
    // Throttling hits single requests of a batch. Sent alone, they wait as long as they must.
    outcomes.push(
      answer && answer.status !== 429 ? toOutcome(answer) : await sendAlone(graph, request),
    );
  }
  return outcomes;
}

function toOutcome({ status, body }: BatchAnswer['responses'][number]): BatchOutcome {
  if (status < 400) return { ok: true, body };
  return { ok: false, error: new GraphError(status, body) };
}

async function sendAlone(
  graph: GraphClient,
  { method, url, body, headers }: BatchRequest,
): Promise<BatchOutcome> {
  try {
    const response = await graph.send(url, { method, json: body, headers });
    const text = await response.text();
    return { ok: true, body: text ? JSON.parse(text) : undefined };
  } catch (error) {
    if (error instanceof GraphError) return { ok: false, error };
    throw error;
  }
}

/** Describes what became of a change to several items. Throws if all of them failed. */
export function summarizeBatch(
  outcomes: readonly BatchOutcome[],
  ids: readonly string[],
  done: string,
): string {
  const failures = outcomes.flatMap((outcome, index) =>
    outcome.ok ? [] : [`${ids[index]}: ${outcome.error.message}`],
  );
  if (failures.length === 0) return `${done}: ${ids.length}`;
  const text = `Failed: ${failures.length} of ${ids.length}\n${failures.join('\n')}`;
  if (failures.length === ids.length) throw new Error(text);
  return `${done}: ${ids.length - failures.length}\n${text}`;
}
