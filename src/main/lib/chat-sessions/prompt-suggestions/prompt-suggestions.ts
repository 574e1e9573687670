import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { HostDirectUtilityModelClient } from '#main/lib/agent-engines/hidden-turns/host-direct-client.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { getMessageSequenceEntries } from '#main/lib/data/messages/message-lookups.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { getChatSessions } from '../chat-sessions.ts';
import { createSuggestionScope, suggestMessage } from './suggestion-generator.ts';
import { PromptSuggestionService } from './suggestion-service.ts';

const suggestionsGate = defineGate({
  key: 'agent.prompt-suggestions.enabled',
  defaultValue: false,
  rule: exactlyTrue,
});

const suggestionsSetting = defineSetting({
  key: 'promptSuggestionsEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});

const log = createCategoryLogger('PromptSuggestions');
const switchedOff = new Emitter();
let service: PromptSuggestionService | undefined;

export function getPromptSuggestionSettings(): { isAvailable: boolean; isOn: boolean } {
  return { isAvailable: suggestionsGate.get(), isOn: getSetting(suggestionsSetting) };
}

export function setPromptSuggestionsEnabled(isOn: boolean): void {
  setSetting(suggestionsSetting, isOn);
  if (!isOn) switchedOff.emit();
}

export function getPromptSuggestionService(): PromptSuggestionService {
  const accounts = getAuthManagerV2();
  service ??= new PromptSuggestionService({
    getIdentityScope: getChatIdentityScope,
    getNotificationIdentityScope: getPromptSuggestionNotificationIdentityScope,
    getContinuityKey: () => accounts.getLocalHistoryContinuityKey(),
    onIdentityChanged(listener) {
      // The gate's value arrives after the sign-in, and a restored suggestion waits for both.
      const ends = [
        accounts.onLocalIdentityStatusChanged(listener),
        suggestionsGate.onChange(listener),
      ];
      return () => disposeAll(ends);
    },
    isEnabled,
    onDisabled: switchedOff.on,
    canRestore: ({ subChatId, canonicalSourceTurnId }) =>
      isEnabled() && getMessageSequenceEntries(subChatId).at(-1)?.id === canonicalSourceTurnId,
    log,
  });
  return service;
}

/** Suggests a next message after each turn that was started from a window, until disposed. */
export function startPromptSuggestions(): Dispose {
  const stopped = new AbortController();
  const unregister = getChatSessions().extensions.scopes.register(
    createSuggestionScope({
      service: getPromptSuggestionService(),
      models: createModelClient(),
      isEnabled,
      onDisabled: switchedOff.on,
      signal: stopped.signal,
      log,
    }),
  );
  return () => {
    unregister();
    stopped.abort();
    service?.dispose();
  };
}

/** What a conversation that runs elsewhere has ended with. */
interface RemoteExchange {
  sessionId: string;
  turnId: string;
  question: string;
  answer: string;
  /** The model of the conversation. */
  modelKey?: string;
}

/** Suggests a next message in a conversation that runs elsewhere. Returns undefined if the user wants none. */
export function suggestRemoteMessage({
  sessionId,
  turnId,
  question,
  answer,
  modelKey,
}: RemoteExchange): Promise<string | undefined> {
  // The model's client ends its requests with the application.
  const { signal } = new AbortController();
  return suggestMessage(
    {
      sessionId,
      turnId,
      promptText: question,
      answerText: answer,
      request: { context: { invocationId: randomUUID() }, selectedModelKey: modelKey },
      diagnosticContext: { subChatId: sessionId, canonicalSourceTurnId: turnId },
    },
    { models: createModelClient(), signal, log, isEnabled, onDisabled: switchedOff.on },
  );
}

function createModelClient(): HostDirectUtilityModelClient {
  return new HostDirectUtilityModelClient({ models: getUtilityModelClient() });
}

function isEnabled(): boolean {
  return suggestionsGate.get() && getSetting(suggestionsSetting);
}

function getPromptSuggestionNotificationIdentityScope() {
  const { scope, pausedScope } = getAuthManagerV2().getLocalIdentityStatus();
  return scope ?? pausedScope;
}
