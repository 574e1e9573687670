import * as z from 'zod';
import { googleOAuthConfigSchema, googleTokenSchema } from '#shared/app-connectors/google-auth.ts';
import { googleScopes } from '#shared/app-connectors/google-tools.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { errorMessage } from '#shared/errors.ts';
import { internalTool } from '../worker-kit/internal-tool.ts';
import type { WorkerTool, WorkerToolCall } from '../worker-kit/worker-tool.ts';
import type { GoogleAuth } from './auth/google-auth.ts';
import type { GoogleSignIn } from './auth/sign-in-flow.ts';
import { TokenRefusal } from './auth/token-endpoint.ts';
import type { GoogleDownloads } from './downloads.ts';
import type { GoogleApi } from './google-api.ts';
import type { GoogleWorkerProxy } from './worker-proxy.ts';
import { describeCall } from './tools/describe-call.ts';

interface Deps {
  auth: GoogleAuth;
  signIn: GoogleSignIn;
  proxy: GoogleWorkerProxy;
  downloads: GoogleDownloads;
  createApi: (call: WorkerToolCall) => GoogleApi;
}

const text = z
  .string()
  .nullish()
  .transform((value) => value ?? undefined);

/** Returns the tools with which the host controls the worker. They report failures in their answer. */
export function createInternalTools(deps: Deps): WorkerTool[] {
  const { auth, signIn, proxy, downloads, createApi } = deps;
  return [
    internalTool(
      workerTools.APPLY_PROXY,
      z.object({ source: z.string(), proxyUrl: text, noProxy: text, reason: text }),
      (snapshot) => proxy.applyGoogleWorkerProxy(snapshot),
    ),
    internalTool(
      workerTools.HYDRATE_RUNTIME,
      z.object({
        oauthConfig: googleOAuthConfigSchema.nullish(),
        token: googleTokenSchema.nullish(),
        downloadsDir: text,
      }),
      ({ oauthConfig, token, downloadsDir }) => {
        auth.hydrate(oauthConfig ?? undefined, token ?? undefined);
        downloads.downloadsDir = downloadsDir;
        return { success: true };
      },
    ),
    internalTool(
      workerTools.START_PKCE,
      z.object({ redirectUri: z.string(), scopes: z.array(z.string()).default([...googleScopes]) }),
      (request) => signIn.startGooglePkceAuth(request),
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
      z.object({ consume: z.boolean().default(false) }),
      ({ consume }) => auth.exportSnapshot(consume),
    ),
    internalTool(workerTools.LOGOUT, z.object({}), () => {
      signIn.cancel();
      auth.signOut();
      return { success: true };
    }),
    internalTool(
      workerTools.DESCRIBE_CALL,
      z.object({ tool: z.string(), arguments: z.record(z.string(), z.unknown()).default({}) }),
      (described, call) => describeCall(createApi(call), described.tool, described.arguments),
    ),
  ];
}

/** The user counts as signed in while Google cannot be reached, but not once the grant is gone. */
async function readAuthState(auth: GoogleAuth, mustRefresh: boolean): Promise<object> {
  const { token } = auth;
  if (!token) return { signedIn: false };
  const { account } = token;
  try {
    await auth.getGoogleAccessToken(mustRefresh);
    return { signedIn: true, account };
  } catch (error) {
    const isRevoked = error instanceof TokenRefusal && error.isRevoked;
    return {
      signedIn: !isRevoked && auth.token !== undefined,
      account,
      error: errorMessage(error),
    };
  }
}
