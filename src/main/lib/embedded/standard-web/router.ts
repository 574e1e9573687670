import * as z from 'zod';
import { getExternalLinkOpener } from '#main/lib/in-app-browser/links/open-external.ts';
import { identityProcedure, router, type RpcContext } from '#main/rpc/trpc.ts';
import type { Sender } from '#platform/shell/api.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import {
  type StandardWebAgentEvent,
  standardWebAgentObservationSchema,
  standardWebCloseAnswerSchema,
  type StandardWebCloseQuestion,
  type StandardWebNotice,
  standardWebPortSchema,
  type StandardWebRequest,
  standardWebRequestSchema,
  standardWebToolAnswerSchema,
  type StandardWebToolCall,
  standardWebToolsSchema,
} from '#shared/standard-web/opening.ts';
import { getStandardWeb } from './standard-web.ts';

function callerOf({ caller }: RpcContext): Sender {
  if (!caller) throw new CodedError('WINDOW_CLOSED');
  return caller;
}

/** Handles one request of the page that shows business pages. */
async function handleStandardWebRequest(
  request: StandardWebRequest,
  caller: Sender,
): Promise<unknown> {
  const { openings, guests } = getStandardWeb();
  const ownerId = caller.window.id;
  switch (request.kind) {
    case 'open': {
      const opened = await openings.open(request, caller);
      if (opened === 'external') await getExternalLinkOpener().openResolvedExternal(request.url);
      return opened;
    }
    case 'admit':
      return openings.admit(request.ticketId, caller);
    case 'navigate':
      return openings.navigate(request.ticketId, caller);
    case 'release':
      return openings.releaseOwned(request.ticketId, caller);
    case 'connect':
      return guests.connect(ownerId, request);
    case 'present-guest':
      return guests.present(ownerId, request, request);
    case 'capture-guest-close':
      return guests.captureClose(ownerId, request);
    case 'close-guest':
      return guests.closeGuest(ownerId, request, request.revision, request.confirmed);
    case 'suspend-guest':
      return guests.suspend(ownerId, request, request.teardownId);
    case 'recover':
      return openings.recover(request.ticketId, caller, request.epoch);
    case 'browser-pages':
      return openings.listBrowserPages(caller);
    case 'authorize-resource':
      return openings.authorizeResourceTarget(request.ticketId, caller, request);
  }
}

export const standardWebProcedures = router({
  request: identityProcedure
    .input(standardWebRequestSchema)
    .mutation(({ ctx, input }) => handleStandardWebRequest(input, callerOf(ctx))),
  /** Tells the calling window's page what happens to its guests. */
  notices: identityProcedure.subscription(({ ctx, signal }) => {
    const { id } = callerOf(ctx).window;
    const { notices } = getStandardWeb();
    return eventStream<StandardWebNotice>(
      (listener) =>
        notices.on(({ windowId, notice }) => {
          if (windowId === id) listener(notice);
        }),
      signal,
    );
  }),
  /** The JSON-RPC messages of a guest's document. */
  port: identityProcedure.input(standardWebPortSchema).subscription(({ ctx, input, signal }) => {
    const { id } = callerOf(ctx).window;
    return eventStream<unknown>(
      (listener) => getStandardWeb().guests.listen(id, input, listener),
      signal,
    );
  }),
  /** Sends a JSON-RPC message to a guest's document. */
  post: identityProcedure
    .input(standardWebPortSchema.extend({ message: z.record(z.string(), z.unknown()) }))
    .mutation(({ ctx, input: { message, ...name } }) =>
      getStandardWeb().guests.post(callerOf(ctx).window.id, name, message),
    ),
  /** Reports the tools that a guest's document offers to the agent. */
  tools: identityProcedure
    .input(standardWebToolsSchema)
    .mutation(({ ctx, input }) => getStandardWeb().tools.report(callerOf(ctx), input)),
  toolCalls: identityProcedure.subscription(({ ctx, signal }) => {
    const { id } = callerOf(ctx).window;
    const { toolCalls } = getStandardWeb();
    return eventStream<StandardWebToolCall>((listener) => toolCalls.listen(id, listener), signal);
  }),
  answerTool: identityProcedure
    .input(standardWebToolAnswerSchema)
    .mutation(({ ctx, input: { callId, result, error } }) =>
      getStandardWeb().toolCalls.answer(callerOf(ctx).window.id, callId, result, error),
    ),
  /** The agent's events for the documents of the calling window. */
  agentEvents: identityProcedure.subscription(({ ctx, signal }) => {
    const { id } = callerOf(ctx).window;
    const { agentEvents } = getStandardWeb();
    return eventStream<StandardWebAgentEvent>(
      (listener) => agentEvents.listen(id, listener),
      signal,
    );
  }),
  observeAgent: identityProcedure
    .input(standardWebAgentObservationSchema)
    .mutation(({ ctx, input }) => getStandardWeb().agentEvents.observe(callerOf(ctx), input)),
  /** Asks whether a tab of the in-app browser may close. */
  closeQuestions: identityProcedure.subscription(({ ctx, signal }) => {
    const { id } = callerOf(ctx).window;
    const { closeQuestions } = getStandardWeb();
    return eventStream<StandardWebCloseQuestion>(
      (listener) => closeQuestions.listen(id, listener),
      signal,
    );
  }),
  answerClose: identityProcedure
    .input(standardWebCloseAnswerSchema)
    .mutation(({ ctx, input: { callId, decision } }) =>
      getStandardWeb().closeQuestions.answer(callerOf(ctx).window.id, callId, decision),
    ),
});
