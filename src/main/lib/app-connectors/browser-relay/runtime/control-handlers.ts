import { type CallToolResult, ProtocolError, type Server } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { BrowserTabCaptureError } from '../server/tab-errors.ts';
import type { BrowserRelayRuntime, BrowserToolProvider } from './browser-relay-runtime.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS as methods,
  BrowserRelayCaptureTabContextResultSchema,
  BrowserRelayStatusResultSchema,
  BrowserRelayTabsResultSchema,
  captureParamsSchema,
  startParamsSchema,
} from './control-protocol.ts';
import { describeActionTool, readingTools } from './tool-names.ts';
import { markPageContent, readToolResult } from './tool-result.ts';

/** The code of JSON-RPC for a failure within the server. */
const internalError = -32_603;

/** Answers the host's requests, and offers the browser's tools. */
export function installControlHandlers(
  server: Server,
  runtime: BrowserRelayRuntime,
  toolProvider?: BrowserToolProvider,
): void {
  server.setRequestHandler('tools/list', async () => ({
    tools: toolProvider ? await toolProvider.listTools() : await runtime.relay.discoverV2Tools(),
  }));
  server.setRequestHandler('tools/call', async ({ params }, { mcpReq }) => {
    const { name, arguments: input = {} } = params;
    if (!toolProvider) return callBrowserTool(runtime, name, input, mcpReq.signal);
    const progressToken = mcpReq._meta?.progressToken;
    return toolProvider.callTool(
      name,
      input,
      mcpReq.signal,
      progressToken === undefined
        ? undefined
        : (progress) =>
            mcpReq.notify({
              method: 'notifications/progress',
              params: { ...progress, progressToken },
            }),
    );
  });

  const answerStatus = <Params extends z.ZodType>(
    method: string,
    params: Params,
    run: (input: z.output<Params>) => unknown,
  ): void =>
    server.setRequestHandler(
      method,
      { params, result: BrowserRelayStatusResultSchema },
      async (input) => {
        await run(input as z.output<Params>);
        return runtime.createStatus();
      },
    );
  const anything = z.looseObject({});
  answerStatus(methods.START, startParamsSchema, ({ port, extensionIds, appInfo }) => {
    runtime.appInfo = appInfo;
    return runtime.performRelayStart(port, extensionIds);
  });
  answerStatus(methods.STOP, anything, () => runtime.performRelayStop());
  answerStatus(methods.SET_ENABLED, z.object({ isEnabled: z.boolean() }), ({ isEnabled }) =>
    runtime.setEnabled(isEnabled),
  );
  answerStatus(methods.UPDATE_APP_INFO, startParamsSchema.pick({ appInfo: true }), (input) => {
    runtime.appInfo = input.appInfo;
    runtime.relay.sendAppInfo();
  });
  answerStatus(
    methods.SET_ACTIVE_BROWSER_CLIENT,
    z.object({ clientId: z.string() }),
    ({ clientId }) => runtime.relay.setActiveClient(clientId),
  );
  answerStatus(methods.REFRESH, anything, () => {});

  server.setRequestHandler(
    methods.LIST_TABS,
    {
      params: z.looseObject({ browserClientId: z.string().optional() }),
      result: BrowserRelayTabsResultSchema,
    },
    ({ browserClientId }) => withErrorData(() => runtime.relay.listTabs(browserClientId)),
  );
  server.setRequestHandler(
    methods.CAPTURE_TAB_CONTEXT,
    { params: captureParamsSchema, result: BrowserRelayCaptureTabContextResultSchema },
    (request) => withErrorData(() => runtime.relay.captureBrowserTabContext(request)),
  );
}

async function callBrowserTool(
  { relay }: BrowserRelayRuntime,
  name: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<CallToolResult> {
  try {
    if (!relay.enabled) throw new Error('The user has switched the browser connector off');
    const result = readToolResult(await relay.invokeV2Tool(name, input, signal));
    return name === describeActionTool
      ? result
      : markPageContent(result, readingTools.includes(name));
  } catch (error) {
    return { isError: true, content: [{ type: 'text', text: errorMessage(error) }] };
  }
}

/** Sends an error's code along, which the host needs to restore the error. */
async function withErrorData<Result>(run: () => Promise<Result>): Promise<Result> {
  try {
    return await run();
  } catch (error) {
    const reason = error instanceof BrowserTabCaptureError ? error.reason : undefined;
    const data = { code: errorCode(error), reason };
    throw new ProtocolError(internalError, errorMessage(error), data);
  }
}
