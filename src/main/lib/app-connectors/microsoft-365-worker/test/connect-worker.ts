import { Client } from '@modelcontextprotocol/client';
import { InMemoryTransport } from '@modelcontextprotocol/server';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { silentLogger } from '#shared/logger.ts';
import { createAddressMap } from '../cloud.ts';
import { createMicrosoft365Worker } from '../microsoft-365-worker.ts';
import type { MicrosoftStandIn } from './microsoft-stand-in.ts';

export interface WorkerResult {
  text: string;
  isError: boolean;
}

export interface ConnectedWorker {
  client: Client;
  call: (name: string, input?: object) => Promise<WorkerResult>;
  callInternal: (name: string, input?: object) => Promise<Record<string, unknown>>;
  /** The waits that the worker asked for between attempts. */
  waits: number[];
  close: () => Promise<void>;
}

const runtime = { oauthConfig: { clientId: 'my-application' }, isOrganizationMode: true };

/** Starts a worker against the stand-in, with a stored sign-in if there is one. */
export async function connectWorker(
  standIn: MicrosoftStandIn,
  { token, downloadsDir }: { token?: unknown; downloadsDir?: string } = {},
): Promise<ConnectedWorker> {
  const waits: number[] = [];
  const worker = createMicrosoft365Worker({
    mapAddress: createAddressMap(standIn.origin),
    log: silentLogger,
    wait: async (milliseconds) => void waits.push(milliseconds),
  });
  const client = new Client({ name: 'test', version: '1.0.0' });
  const [near, far] = InMemoryTransport.createLinkedPair();
  await worker.server.connect(far);
  await client.connect(near);
  const call = async (name: string, input: object = {}): Promise<WorkerResult> => {
    const result = await client.callTool({ name, arguments: { ...input } });
    const [part] = result.content;
    return { text: part?.type === 'text' ? part.text : '', isError: result.isError === true };
  };
  const callInternal = async (name: string, input?: object) =>
    JSON.parse((await call(name, input)).text) as Record<string, unknown>;
  await callInternal(workerTools.HYDRATE_RUNTIME, { ...runtime, token, downloadsDir });
  return {
    client,
    call,
    callInternal,
    waits,
    close: async () => {
      await client.close();
      await worker.close();
    },
  };
}

/** Signs the user in through the stand-in's page. */
export async function signIn(
  standIn: MicrosoftStandIn,
  { callInternal }: ConnectedWorker,
): Promise<Record<string, unknown>> {
  const redirectUri = 'http://localhost:4711/callback';
  const { authUrl } = await callInternal(workerTools.START_PKCE, { redirectUri });
  return callInternal(workerTools.COMPLETE_PKCE, standIn.authorize(String(authUrl)));
}
