import type { PublicError } from '@microsoft/microsoft-graph-types';
import { CodedError } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { readRetryAfter } from '../../worker-kit/retry-after.ts';
import { unknownOutcomeAdvice } from '../../worker-kit/unfinished-change.ts';

const maxMessageLength = 500;

/** Microsoft Graph has refused a request. The message is written for the agent. */
export class GraphError extends CodedError {
  readonly status: number;
  readonly graphCode: string | undefined;

  constructor(status: number, answer: unknown, givenHint?: string) {
    const error = readError(answer);
    const isForeign = !error && (status === 403 || status === 407);
    const hint = givenHint ?? (isForeign ? foreignHint : hints.get(status));
    const reason = error?.message?.replaceAll(/\s+/g, ' ').trim().slice(0, maxMessageLength);
    const code = error?.code ? ` (${error.code})` : '';
    const details = reason ? `: ${reason}` : '';
    super('MICROSOFT_GRAPH_REFUSED', {
      message: `Microsoft 365 answered ${status}${code}${details}${hint ? `. ${hint}` : ''}`,
    });
    this.status = status;
    this.graphCode = error?.code ?? undefined;
  }
}

const foreignHint =
  'The answer did not come from Microsoft: a proxy or firewall seems to refuse the address';

const hints = new Map([
  [401, 'The user may have to sign in again on the Connectors page'],
  [403, 'The account may not do this, or an administrator must first allow it for the application'],
  [404, 'The item may have been moved or deleted, or the id is not complete'],
  [409, 'An item of this name may exist already'],
  [412, 'The item has changed in the meantime; read it again'],
  ...[500, 502, 503, 504].map((status) => [status, unknownOutcomeAdvice] as const),
  [507, 'The storage is full'],
]);

export async function readGraphError(response: Response): Promise<GraphError> {
  const { status } = response;
  const answer = parseJson(await response.text().catch(() => ''));
  if (status !== 429) return new GraphError(status, answer);
  const waitMs = readRetryAfter(response);
  const time = waitMs === undefined ? 'later' : `in ${Math.ceil(waitMs / 1000)} seconds`;
  return new GraphError(status, answer, `There were too many requests; try again ${time}`);
}

function readError(answer: unknown): PublicError | undefined {
  return isRecord(answer) && isRecord(answer.error) ? (answer.error as PublicError) : undefined;
}
