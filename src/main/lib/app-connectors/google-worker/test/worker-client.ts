import { Client, InMemoryTransport } from '@modelcontextprotocol/client';
import { onTestFinished } from 'vitest';
import type { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { isRecord } from '#shared/json.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveGoogleEndpoints } from '../endpoints.ts';
import { createGoogleWorker } from '../google-worker.ts';
import { GoogleStandIn, standInAccount } from './google-stand-in.ts';

type GoogleToolName = {
  [Id in keyof typeof googleSubConnectors]: keyof (typeof googleSubConnectors)[Id];
}[keyof typeof googleSubConnectors];

/** A reply of a tool. Tests read from it what they expect, and fail if something else is there. */
type Reply = Record<string, any>; // oxlint-disable-line typescript/no-explicit-any

/** Starts a worker within this process, signed in to a stand-in for Google. */
export async function startTestWorker(options: { seed?: object; now?: () => number } = {}) {
  const google = await GoogleStandIn.start(options.seed);
  const waits: number[] = [];
  const temporaryRoot = temporaryDirectory();
  const downloadsDir = temporaryDirectory();
  const worker = createGoogleWorker({
    endpoints: resolveGoogleEndpoints(google.origin),
    log: silentLogger,
    wait: async (milliseconds) => void waits.push(milliseconds),
    now: options.now,
    timeZone: 'Asia/Shanghai',
    temporaryRoot,
  });
  const client = new Client({ name: 'test', version: '1' });
  const [own, other] = InMemoryTransport.createLinkedPair();
  await Promise.all([worker.connect(other), client.connect(own)]);
  onTestFinished(async () => {
    await client.close();
    await google.close();
  });

  const callForText = async (name: string, input: object) => {
    const { content, isError } = await client.callTool({ name, arguments: { ...input } });
    const [block] = content;
    return { text: block?.type === 'text' ? block.text : '', isError: isError === true };
  };
  const control = async (tool: keyof typeof workerTools, input: object = {}): Promise<Reply> => {
    const { text } = await callForText(workerTools[tool], input);
    return JSON.parse(text) as Reply;
  };
  /** Calls a tool that must succeed, and returns its reply. */
  const call = async (tool: GoogleToolName, input: object = {}): Promise<Reply> => {
    const { text, isError } = await callForText(tool, input);
    if (isError) throw new Error(text);
    const reply: unknown = JSON.parse(text);
    if (!isRecord(reply)) throw new Error(`Not an object: ${text}`);
    return reply;
  };
  const hydrate = (token: object = {}) =>
    control('HYDRATE_RUNTIME', {
      oauthConfig: { clientId: 'own-client', clientSecret: 'own-secret' },
      token: {
        accessToken: google.issueToken(),
        refreshToken: 'refresh-0',
        scopes: [],
        account: standInAccount,
        ...token,
      },
      downloadsDir,
    });
  await hydrate();
  return { google, client, call, control, hydrate, waits, temporaryRoot, downloadsDir };
}
