import * as z from 'zod';
import {
  getPromptSuggestionService,
  getPromptSuggestionSettings,
  setPromptSuggestionsEnabled,
} from '#main/lib/chat-sessions/prompt-suggestions/prompt-suggestions.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import {
  observedSuggestionViewSchema,
  suggestionScopeSchema,
  type SuggestionView,
} from '#shared/chat-session/prompt-suggestions.ts';
import { identityProcedure, router } from './trpc.ts';

export const promptSuggestionProcedures = router({
  /** Yields the conversation's suggestion, and again after each change. */
  onState: identityProcedure.input(suggestionScopeSchema).subscription(({ input, signal }) => {
    const service = getPromptSuggestionService();
    return eventStream<SuggestionView>((publish) => {
      queueMicrotask(() => publish(service.getState(input)));
      return service.subscribe(input, publish);
    }, signal);
  }),

  invalidateInput: identityProcedure
    .input(observedSuggestionViewSchema)
    .mutation(({ input }) => getPromptSuggestionService().invalidateInputIfCurrent(input)),

  getSettings: identityProcedure.query(() => getPromptSuggestionSettings()),

  setEnabled: identityProcedure
    .input(z.object({ isOn: z.boolean() }))
    .mutation(({ input }) => setPromptSuggestionsEnabled(input.isOn)),
});
