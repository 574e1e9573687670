import {
  type EngineEvent,
  engineEvent,
  type EngineEventScope,
  type ScopedEngineEvent,
} from '../events/engine-event.ts';

/** Tracks the text and thinking streams of a turn, so that each is opened and closed once. */
export class SdkMessageStreams {
  readonly #openTextStreams = new Map<string, EngineEventScope>();
  readonly #openThinkingStreams = new Map<string, EngineEventScope>();

  append(
    kind: 'Text' | 'Thinking',
    messageId: string,
    delta: string,
    scope: EngineEventScope,
  ): EngineEvent[] {
    if (delta === '') return [];
    const open = kind === 'Text' ? this.#openTextStreams : this.#openThinkingStreams;
    const start = open.has(messageId) ? [] : [engineEvent(`${kind}Start`, { messageId })];
    open.set(messageId, scope);
    return [...start, engineEvent(`${kind}Delta`, { messageId, delta })];
  }

  /** Closes the streams whose ids match, those of thinking first. */
  close(matches: (messageId: string) => boolean = () => true): ScopedEngineEvent[] {
    const take = (open: Map<string, EngineEventScope>) =>
      [...open].filter(([messageId]) => matches(messageId) && open.delete(messageId));
    return [
      ...take(this.#openThinkingStreams).map(([messageId, scope]) => ({
        event: engineEvent('ThinkingDone', { messageId }),
        scope,
      })),
      ...take(this.#openTextStreams).map(([messageId, scope]) => ({
        event: engineEvent('TextDone', { messageId, fullText: null }),
        scope,
      })),
    ];
  }
}
