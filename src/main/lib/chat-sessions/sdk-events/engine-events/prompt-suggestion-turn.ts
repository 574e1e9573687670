import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import { HostPromptSuggestionTurn } from '#main/lib/agent-engines/hidden-turns/prompt-suggestion-turn.ts';

/** Takes a suggestion turn's assistant text from an engine's events. Only the last message counts. */
export class EnginePromptSuggestionTurn extends HostPromptSuggestionTurn {
  #messageId: string | undefined;

  observe(event: EngineEvent): void {
    if (event.type !== 'TextStart' && event.type !== 'TextDelta' && event.type !== 'TextDone') {
      return;
    }
    if (event.messageId !== this.#messageId) {
      this.#messageId = event.messageId;
      this.resetAssistantText();
    }
    if (event.type === 'TextDelta') this.appendAssistantText(event.delta);
    else if (event.type === 'TextDone' && event.fullText) this.replaceAssistantText(event.fullText);
  }
}
