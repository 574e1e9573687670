import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { isReading } from '../../access/access-request.ts';
import { readBytes, stripNamespacePrefix } from '../files.ts';
import type { AccessEvent } from './frames.ts';

const timeoutMarkerSchema = z.object({
  phase: z.enum(['command', 'finalization']),
  commandExitCode: z.int().min(0).max(255).optional().catch(undefined),
  authorizationWaitMs: z.number().min(0).optional().catch(undefined),
});

/** Returns the runner's record of a time-out. A missing or malformed one counts as none. */
export function readVzxTimeoutMarker(
  file?: string,
): z.infer<typeof timeoutMarkerSchema> | undefined {
  return file
    ? timeoutMarkerSchema.safeParse(parseJson(readBytes(file, 0, 4096).toString())).data
    : undefined;
}

/** Returns the denial that most likely stopped the command. Programs probe many paths that they can do without. */
export function selectVzxBlockedAccess(
  events: readonly AccessEvent[],
  output: string,
  requestedIds: ReadonlySet<string>,
): AccessEvent | undefined {
  const normalize = (text: string): string => text.replaceAll('/', '\\').toLowerCase();
  const text = normalize(output);
  const scored = events.flatMap((event) => {
    const paths = [event.path, event.targetPath].flatMap((file) => file || []);
    if (event.result !== 'denied' || paths.length === 0) return [];
    const evidence =
      (paths.some((file) => text.includes(normalize(stripNamespacePrefix(file)))) ? 10 : 0) +
      (requestedIds.has(event.requestId ?? '') ? 20 : 0) +
      (event.operation === 'delete' || event.operation === 'rename' ? 5 : 0);
    return evidence === 0 ? [] : { event, score: evidence + (isReading(event.operation) ? 1 : 2) };
  });
  return scored.toSorted((a, b) => a.score - b.score).at(-1)?.event;
}
