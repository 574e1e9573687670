import { AsyncLocalStorage } from 'node:async_hooks';
import type { INetworkModule } from '@azure/msal-node';
import {
  type LoginAuthorityEvidence,
  type ProbeOptions,
  probeLoginAuthority,
} from './login-authority-probe.ts';

interface RequestRecord {
  url: string;
  /** The proxy generation under which the request was sent. */
  generation: number;
  canProbe: boolean;
  status?: number;
  evidence?: LoginAuthorityEvidence;
  /** The evidence was taken from the response itself, so that a probe would add nothing. */
  isBodyRead: boolean;
}

interface OperationRecord {
  isClosed: boolean;
  active: number;
  /** Two requests overlapped, so that a failure belongs to neither for certain. */
  isAmbiguous: boolean;
  latest?: RequestRecord;
}

export interface DiagnosisOptions extends ProbeOptions {
  getGeneration: () => number;
}

export type Diagnosed<Value> =
  | { ok: true; value: Value }
  | { ok: false; error: unknown; evidence?: LoginAuthorityEvidence };

const operations = new AsyncLocalStorage<OperationRecord>();
const requests = new AsyncLocalStorage<RequestRecord>();
const wrappedClients = new WeakSet<object>();

/** Records the outcome of the client's requests. Leaves anything alone that is not a network client. */
export function recordRequestEvidence(
  client: unknown,
  { getGeneration, canProbe = true }: { getGeneration: () => number; canProbe?: boolean },
): void {
  if (!isNetworkClient(client) || wrappedClients.has(client) || Object.isFrozen(client)) return;
  const wrap = <Arguments extends unknown[], Answer extends { status: number }>(
    send: (...input: Arguments) => Promise<Answer>,
  ) => {
    return (...input: Arguments): Promise<Answer> => {
      const operation = operations.getStore();
      if (!operation || operation.isClosed) return send(...input);
      const [url] = input;
      return recordRequest(operation, () => send(...input), {
        url: typeof url === 'string' ? url : '',
        generation: getGeneration(),
        canProbe,
        isBodyRead: false,
      });
    };
  };
  client.sendGetRequestAsync = wrap(
    client.sendGetRequestAsync.bind(client),
  ) as INetworkModule['sendGetRequestAsync'];
  client.sendPostRequestAsync = wrap(
    client.sendPostRequestAsync.bind(client),
  ) as INetworkModule['sendPostRequestAsync'];
  wrappedClients.add(client);
}

async function recordRequest<Answer extends { status: number }>(
  operation: OperationRecord,
  send: () => Promise<Answer>,
  request: RequestRecord,
): Promise<Answer> {
  if (operation.active > 0) operation.isAmbiguous = true;
  operation.active++;
  operation.latest = request;
  try {
    const answer = await requests.run(request, send);
    request.status = answer.status;
    if (answer.status !== 403) request.evidence = undefined;
    return answer;
  } catch (error) {
    request.status = undefined;
    request.evidence = undefined;
    throw error;
  } finally {
    operation.active--;
  }
}

/** Attaches evidence from a response to the request that is being recorded, if any. */
export function recordResponseEvidence(evidence: LoginAuthorityEvidence | undefined): void {
  const request = requests.getStore();
  if (!request) return;
  request.isBodyRead = true;
  request.evidence = evidence;
}

/**
 * Runs the operation. If it fails because a login authority's address answered 403, finds out who gave that answer,
 * provided that the failure belongs to one request under the current proxy.
 */
export async function probeLoginAuthority403<Value>(
  operation: () => Promise<Value>,
  options: DiagnosisOptions,
): Promise<Diagnosed<Value>> {
  const record: OperationRecord = { isClosed: false, active: 0, isAmbiguous: false };
  try {
    return { ok: true, value: await operations.run(record, operation) };
  } catch (error) {
    record.isClosed = true;
    const evidence = await diagnose(record, options);
    return { ok: false, error, ...(evidence && { evidence }) };
  } finally {
    record.isClosed = true;
  }
}

async function diagnose(
  { latest, active, isAmbiguous }: OperationRecord,
  options: DiagnosisOptions,
): Promise<LoginAuthorityEvidence | undefined> {
  if (latest?.status !== 403 || active > 0 || isAmbiguous) return undefined;
  const isCurrent = (): boolean =>
    options.isCurrent() && latest.generation === options.getGeneration();
  if (options.signal?.aborted || !isCurrent()) return undefined;
  if (latest.evidence) return latest.evidence;
  if (latest.isBodyRead || !latest.canProbe) return undefined;
  return probeLoginAuthority(latest.url, { ...options, isCurrent });
}

function isNetworkClient(value: unknown): value is INetworkModule {
  return (
    typeof value === 'object' &&
    value !== null &&
    'sendGetRequestAsync' in value &&
    typeof value.sendGetRequestAsync === 'function' &&
    'sendPostRequestAsync' in value &&
    typeof value.sendPostRequestAsync === 'function'
  );
}
