import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import { getMcpApps } from '#main/lib/mcp/apps/mcp-apps.ts';
import { readMcpAppPresentationFact } from '#main/lib/mcp/apps/presentation-fact.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { MAX_VIEW_LOG_LENGTH } from '#shared/embedded-apps/mcp-app-frames.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { identityProcedure, router } from './trpc.ts';

const frame = z.object({ routeId: z.string().min(1) });
const onFrame = identityProcedure.input(frame);

/** The frames in which connectors show their views. */
export default router({
  /** Yields the names of the tools whose results have a view, and again when they change. */
  uiToolNames: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const read = () => getMcpApps().views.listUiToolNames(ctx.scope);
    const changes = eventStream(getMcpRuntime().service.onChanged, signal);
    let names = read();
    yield names;
    for await (const _change of changes) {
      const next = read();
      if (isDeepStrictEqual(next, names)) continue;
      names = next;
      yield names;
    }
  }),

  /** Returns null if the tool call has no view. The page releases the frame's route when it closes the frame. */
  openMcpAppFrame: identityProcedure
    .input(
      z.object({
        subChatId: z.string().min(1),
        toolCallId: z.string().min(1),
        messageId: z.string().optional(),
      }),
    )
    .mutation(({ ctx, input: { subChatId, toolCallId, messageId } }) => {
      const { sessions } = getChatSessions();
      const fact = readMcpAppPresentationFact(subChatId, toolCallId, messageId, {
        getLiveAnswer: (id) => sessions.getSnapshot(id),
      });
      const opened = getMcpApps().views.open(ctx.scope, subChatId, fact);
      return opened && { ...opened, address: toFrameAddress(opened.address) };
    }),

  isMcpAppFrameCurrent: onFrame.query(({ ctx, input }) =>
    getMcpApps().views.isCurrent(ctx.scope, input.routeId),
  ),

  releaseAuthenticatedFrameRoute: onFrame.mutation(({ input }) =>
    getMcpApps().views.release(input.routeId),
  ),

  listMcpAppTools: onFrame.query(({ ctx, input }) =>
    getMcpApps().views.listTools(ctx.scope, input.routeId),
  ),

  callMcpAppTool: identityProcedure
    .input(
      frame.extend({ name: z.string(), arguments: z.record(z.string(), z.unknown()).optional() }),
    )
    .mutation(({ ctx, input: { routeId, ...call }, signal }) =>
      getMcpApps().views.callTool(ctx.scope, routeId, { ...call, signal }),
    ),

  /** Hands a message of a view to the code that published the view. */
  sendMcpAppMessage: identityProcedure
    .input(frame.extend({ type: z.string().min(1).max(256), data: z.json().optional() }))
    .mutation(({ ctx, input: { routeId, ...message } }) =>
      getMcpApps().views.sendMessage(ctx.scope, routeId, { data: null, ...message }),
    ),

  writeMcpAppLog: identityProcedure
    .input(
      frame.extend({
        level: z.enum(['debug', 'info', 'warn', 'error']),
        message: z.string().max(MAX_VIEW_LOG_LENGTH),
      }),
    )
    .mutation(({ ctx, input: { routeId, ...line } }) =>
      getMcpApps().views.writeLog(ctx.scope, routeId, line),
    ),

  readMcpAppResource: identityProcedure
    .input(frame.extend({ uri: z.string().min(1) }))
    .query(({ ctx, input }) =>
      getMcpApps().views.readResource(ctx.scope, input.routeId, input.uri),
    ),
});
