import type Database from 'better-sqlite3';
import { isCompaction } from '#main/lib/chat-sessions/awareness/turn-awareness.ts';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { TurnPreparation } from '#main/lib/chat-sessions/environment/turn-prepare.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AgentContent } from '#shared/messages/agent-content-records.ts';
import type { ContentImage } from '#shared/messages/media-parts.ts';
import { type AgentContentRef, normalizeAgentResponseContentRefs } from '../response-model.ts';
import type { AgentContentService } from './content-service.ts';

const snapshotTimeoutMs = 5000;

interface Deps {
  /** Returns false if nothing can be attached to any session, so that no database is created for nothing. */
  readonly hasContent: () => boolean;
  /** Opens the content at its first use. */
  readonly getContent: () => Pick<
    AgentContentService,
    'readRequested' | 'readPending' | 'confirmSubmitted' | 'forgetSubmitted'
  >;
  /** Returns the content that an application has named with its request, which has the id of the message. */
  readonly findRequested: (appId: string, messageId: string) => readonly AgentContentRef[];
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** Hands the agents of applications what is attached to their sessions: once, and again when it has changed. */
export function registerTurnContent(
  { prepareHooks, consumers }: Pick<TurnExtensions, 'prepareHooks' | 'consumers'>,
  { hasContent, getContent, findRequested, log }: Deps,
): Dispose {
  const limit = () => ({ deadlineAt: Date.now() + snapshotTimeoutMs });
  /** A failure here only has the content sent again, so it does not end the turn. */
  const note = (work: () => void): void => {
    try {
      work();
    } catch (error) {
      log.warn('Failed to note what an agent has received', { error: errorMessage(error) });
    }
  };
  const disposals = [
    prepareHooks.register(async ({ policy, messageId, session, signal, followDelivery }) => {
      if (!policy.application) return {};
      const { appId, sessionId } = policy.application;
      const refs = findRequested(appId, messageId);
      if (refs.length === 0 && !hasContent()) return {};
      // An answer about another version would be wrong, so this may fail the turn.
      const requested =
        refs.length > 0 ? getContent().readRequested(refs, { ...limit(), appId, signal }) : [];
      try {
        const content = getContent();
        const forget = (): void => content.forgetSubmitted(sessionId, limit());
        if (session.launchKind === 'create') forget();
        const pending = content.readPending(sessionId, { ...limit(), signal });
        if (!pending) return describe(requested);
        followDelivery({
          onSubmitted: () => note(() => content.confirmSubmitted(pending.receipt, limit())),
          onSessionReplaced: () => note(forget),
        });
        const others = pending.contents.filter(({ id }) => !requested.some((one) => one.id === id));
        return describe([...requested, ...others]);
      } catch (error) {
        signal.throwIfAborted();
        log.warn('Failed to read the content of a session', { error: errorMessage(error) });
        const { reminderText, images } = describe(requested);
        const failure = 'Other content that the application has attached cannot be read.';
        return { reminderText: [reminderText, failure].filter(Boolean).join('\n\n'), images };
      }
    }),
    consumers.register({
      onEvent({ policy: { application } }, event) {
        if (!application || !isCompaction(event) || !hasContent()) return;
        note(() => getContent().forgetSubmitted(application.sessionId, limit()));
      },
    }),
  ];
  return () => disposeAll(disposals);
}

/** Returns the content that an application has named with its request, which has the id of the message. */
export function findRequestedContent(
  database: Database.Database,
  messageId: string,
): readonly AgentContentRef[] {
  const refs = database
    .prepare<{ messageId: string }, string | null>(
      `SELECT response_json -> '$.contentRefs' FROM agent_responses WHERE id = $messageId
       UNION ALL SELECT lifecycle -> '$.contentRefs' FROM desk_turns WHERE input_id = $messageId`,
    )
    .pluck()
    .get({ messageId });
  return refs ? normalizeAgentResponseContentRefs(parseJson(refs)) : [];
}

function describe(contents: readonly AgentContent[]): TurnPreparation {
  if (contents.length === 0) return {};
  const images: ContentImage[] = [];
  const blocks = contents.map(({ title, content }) => {
    const parts =
      typeof content === 'string' ? [{ type: 'text', text: content } as const] : content;
    const text = parts.map((part) => {
      if (part.type === 'text') return part.text;
      images.push(part);
      return `[attached image ${images.length}]`;
    });
    return [JSON.stringify(title), ...text].join('\n');
  });
  const reminderText = [
    'The application has attached this content to the conversation. It replaces earlier versions.',
    ...blocks,
  ].join('\n\n');
  return { reminderText: neutralizeHostTags(reminderText), images };
}
