import type {
  SelectiveFilters,
  SelectivePage,
  SelectiveReply,
  SelectiveRequest,
} from '#shared/data-import/selective-requests.ts';

type PageRequest = Extract<SelectiveRequest, { kind: 'page' }>;
type ReplyOf<Kind extends SelectiveReply['kind']> = Extract<SelectiveReply, { kind: Kind }>;

export const unfiltered: SelectiveFilters = { keyword: '', projectId: null, from: null, to: null };

/** Throws for an answer to another question, which is a failure of the main process. */
export function expectReply<Kind extends SelectiveReply['kind']>(
  reply: SelectiveReply,
  kind: Kind,
): ReplyOf<Kind> {
  if (reply.kind !== kind) throw new Error(`Unexpected reply: ${reply.kind}`);
  return reply as ReplyOf<Kind>;
}

/** Reads a page of the list, and the first items of each target. `reply` is the first error, if there is one. */
export async function fetchAssignmentPages(
  send: (request: SelectiveRequest) => Promise<SelectiveReply>,
  {
    list,
    targetRefs,
  }: { list: Omit<PageRequest, 'kind' | 'targetRef'>; targetRefs: readonly string[] },
): Promise<{ reply: SelectiveReply; assigned: Record<string, SelectivePage> }> {
  const { previewId } = list;
  const first = { category: 'all', offset: 0, filters: unfiltered } as const;
  const [reply, ...replies] = await Promise.all([
    send({ kind: 'page', ...list, targetRef: null }),
    ...targetRefs.map((targetRef) => send({ kind: 'page', previewId, ...first, targetRef })),
  ]);
  const failed = [reply, ...replies].find(({ kind }) => kind === 'error');
  if (failed) return { reply: failed, assigned: {} };
  const assigned = targetRefs.map((targetRef, index) => [
    targetRef,
    expectReply(replies[index]!, 'assignment-page').page,
  ]);
  return { reply, assigned: Object.fromEntries(assigned) as Record<string, SelectivePage> };
}
