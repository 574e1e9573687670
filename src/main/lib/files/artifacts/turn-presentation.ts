import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { extractArtifacts } from '#shared/artifacts/extract-artifacts.ts';
import { isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** Describes a completed turn whose answer is stored. */
export interface CommittedTurn {
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  parts: readonly MessagePart[];
}

/** Describes an artifact that an answer presented to the user. */
export interface PresentedTurnArtifact extends Omit<CommittedTurn, 'parts'> {
  kind: 'file' | 'web_app';
  /** Holds a file's path or a link card's id. */
  artifactKey: string;
}

const log = createCategoryLogger('Artifacts');
const presented = new Emitter<PresentedTurnArtifact>((error) =>
  log.warn('A listener to presented artifacts failed', { error: errorMessage(error) }),
);

export const onTurnArtifactPresented = presented.on;

/** Announces that an answer was stored, which may have changed the files of its conversation. */
export const artifactDeliveryChanges = new Emitter<{
  identityScope: LocalIdentityScope;
  chatId: string;
  subChatId: string;
}>((error) => log.warn('Failed to announce stored artifacts', { error: errorMessage(error) }));

/**
 * Notifies listeners of the artifacts that the answer presented. Never throws, because the answer is already
 * stored.
 */
export function recordCommittedTurnArtifactPresentation({ parts, ...turn }: CommittedTurn): void {
  if (!presented.hasListeners) return;
  try {
    for (const artifact of listPresented(parts)) {
      presented.emit({ ...turn, ...artifact });
    }
  } catch (error) {
    log.warn('Presented artifacts were not reported', { error: errorMessage(error) });
  }
}

function listPresented(
  parts: readonly MessagePart[],
): Pick<PresentedTurnArtifact, 'kind' | 'artifactKey'>[] {
  const tools = parts.filter((part) => isPresentArtifactTool(part.type));
  const { presentations } = extractArtifacts([{ role: 'assistant', parts: tools }], {
    repoRoot: '',
    isPresentTool: isPresentArtifactTool,
    requireWriteToolSuccess: true,
  });
  const links = parts.filter((part) => part.type === 'artifact-link');
  return [
    ...presentations.map(({ filePath }) => ({ kind: 'file' as const, artifactKey: filePath })),
    ...links.map(({ artifactId, eventData }) => ({
      kind: eventData.resourceType === 'felto_app' ? ('web_app' as const) : ('file' as const),
      artifactKey: artifactId,
    })),
  ];
}
