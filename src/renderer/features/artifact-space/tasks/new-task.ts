import { useStore } from 'jotai';
import { type PreviewReference, recordOf } from '#renderer/platform/annotations/reference.ts';
import {
  type Attachment,
  type Draft,
  draftAtom,
  newTaskDraft,
} from '#renderer/platform/composer/draft.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ArtifactItem } from '#shared/artifact-space/records.ts';
import { CodedError } from '#shared/errors.ts';
import { useArtifactSpace } from '../page/space-context.ts';
import { resolveAttachment } from './attachments.ts';

export class ArtifactTaskError extends CodedError {
  constructor(code: 'stale-target' | 'target-unavailable') {
    super(code);
  }
}

interface Options {
  annotations?: PreviewReference[];
  text?: string;
}

interface Deps {
  isCurrent: () => boolean;
  resolve: (item: ArtifactItem) => Promise<Attachment>;
  /** Shows the composer of a new task, and returns whether it did. */
  openComposer: () => boolean;
  changeDraft: (change: (draft: Draft) => Draft) => void;
}

/** Adds artifacts to whatever the composer of a new task already holds, and shows it. */
export async function startNewTaskWithArtifacts(
  deps: Deps,
  items: ArtifactItem[],
  { annotations = [], text }: Options = {},
): Promise<void> {
  const attachments = await Promise.all(items.map(deps.resolve));
  if (!deps.isCurrent()) throw new ArtifactTaskError('stale-target');
  if (!deps.openComposer()) throw new ArtifactTaskError('target-unavailable');
  deps.changeDraft((draft) => ({
    ...draft,
    text: [draft.text, text].filter(Boolean).join('\n\n'),
    attachments: [
      ...draft.attachments.filter(({ id }) => !attachments.some((added) => added.id === id)),
      ...attachments,
    ],
    annotations: [
      ...(draft.annotations ?? []),
      ...annotations.map((annotation) => recordOf(structuredClone(annotation))),
    ],
    userMessageId: undefined,
  }));
}

export function useNewTaskWithArtifacts() {
  const { procedures, isCurrent } = useArtifactSpace();
  const { identityKey } = usePageSession().scope;
  const store = useStore();
  const deps: Deps = {
    isCurrent,
    resolve: (item) => resolveAttachment(procedures, item),
    openComposer: () => mainNavigation.navigate({ type: 'new-chat' }),
    changeDraft: (change) => store.set(draftAtom(identityKey, newTaskDraft), change),
  };
  return (items: ArtifactItem[], options?: Options) =>
    startNewTaskWithArtifacts(deps, items, options);
}
