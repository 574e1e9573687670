import * as z from 'zod';
import {
  microsoft365AuthStateSchema,
  microsoft365OAuthConfigSchema,
} from '#shared/app-connectors/microsoft-365-oauth.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { errorMessage } from '#shared/errors.ts';
import { internalTool } from '../worker-kit/internal-tool.ts';
import type { WorkerTool } from '../worker-kit/worker-tool.ts';
import type { Microsoft365Auth } from './auth/microsoft-365-auth.ts';
import { SignInRequiredError } from './auth/sign-in-errors.ts';
import type { Microsoft365SignIn } from './auth/sign-in-flow.ts';
import { snapshotMsalTokenCache } from './auth/token-cache-snapshot.ts';
import { proxySnapshotSchema, type WorkerNetwork } from './network/worker-network.ts';
import { describeCall } from './tools/describe-call.ts';
import { createToolCall, type Microsoft365Tool, type ToolRuntime } from './tools/tool.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  auth: Microsoft365Auth;
  signIn: Microsoft365SignIn;
  network: WorkerNetwork;
  runtime: ToolRuntime;
  tools: readonly Microsoft365Tool[];
  setDownloadsDir: (directory: string | undefined) => void;
  log: CategoryLogger;
}

const text = z
  .string()
  .nullish()
  .transform((value) => value ?? undefined);

/** Returns the tools with which the host controls the worker. They report failures in their answer. */
export function createInternalTools(deps: Deps): WorkerTool[] {
  const { auth, signIn, network, runtime, tools, setDownloadsDir, log } = deps;
  return [
    internalTool(workerTools.APPLY_PROXY, proxySnapshotSchema, (snapshot) =>
      network.applyMicrosoft365WorkerProxy(snapshot, log),
    ),
    internalTool(
      workerTools.HYDRATE_RUNTIME,
      z.object({
        oauthConfig: microsoft365OAuthConfigSchema,
        isOrganizationMode: z.boolean().default(false),
        token: microsoft365AuthStateSchema.nullish(),
        downloadsDir: text,
      }),
      async ({ oauthConfig: config, isOrganizationMode, token, downloadsDir }) => {
        signIn.cancel();
        setDownloadsDir(downloadsDir);
        await auth.hydrate({ config, isOrganizationMode, state: token ?? null });
        return { success: true };
      },
    ),
    internalTool(
      workerTools.START_PKCE,
      z.object({ redirectUri: text, scopes: z.array(z.string()).optional() }),
      (request) => signIn.start(request),
    ),
    internalTool(
      workerTools.COMPLETE_PKCE,
      z.object({ code: text, state: text, error: text, errorDescription: text }),
      async (callback) => ({ success: true, account: await signIn.complete(callback) }),
    ),
    internalTool(workerTools.CANCEL_PKCE, z.object({}), () => {
      signIn.cancel();
      return { success: true };
    }),
    internalTool(
      workerTools.GET_AUTH_STATE,
      z.object({ forceRefresh: z.boolean().default(false) }),
      ({ forceRefresh }) => readAuthState(auth, forceRefresh),
    ),
    internalTool(
      workerTools.EXPORT_AUTH_SNAPSHOT,
      z.object({ consume: z.boolean().default(false), revision: z.number().optional() }),
      (request) => snapshotMsalTokenCache(auth, request),
    ),
    internalTool(workerTools.LOGOUT, z.object({}), async () => {
      signIn.cancel();
      await auth.signOut();
      return { success: true };
    }),
    internalTool(
      workerTools.DESCRIBE_CALL,
      z.object({ tool: z.string(), arguments: z.record(z.string(), z.unknown()).default({}) }),
      ({ tool: name, arguments: input }, call) => {
        const tool = tools.find((candidate) => candidate.name === name);
        if (!tool) throw new Error(`There is no tool ${name}`);
        return describeCall(tool, input, createToolCall(runtime, name, call));
      },
    ),
  ];
}

/** The user counts as signed in while Microsoft cannot be reached, but not once the grant is gone. */
async function readAuthState(auth: Microsoft365Auth, mustRefresh: boolean): Promise<object> {
  const { selectedAccountId, accountHint: account } = auth;
  if (!selectedAccountId) return { signedIn: false };
  if (!mustRefresh) return { signedIn: true, account };
  try {
    await auth.refresh();
    return { signedIn: true, account };
  } catch (error) {
    const signedIn = !(error instanceof SignInRequiredError);
    return { signedIn, account, error: errorMessage(error) };
  }
}
