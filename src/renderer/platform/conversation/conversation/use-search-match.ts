import { type RefObject, useEffect } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';
import { findMatches, findPhrase, type TextRange } from '#shared/messages/search-snippet.ts';
import type { Row } from '../rows/row.ts';
import { buildSteps, flattenSteps, type Step } from '../steps/step.ts';
import type { Conversation } from './conversation.ts';
import { useConversationContext, useConversationState } from './use-conversation.ts';

/** Styled by `::highlight(search-match)` in the design system. */
const highlightName = 'search-match';
/** Rows are measured after they are drawn, which moves them for a few frames. */
const settledFrames = 5;
const maxFrames = 120;

export interface SearchTarget {
  messageId?: string;
  /** The search query whose words are highlighted in that message. */
  match?: string;
  /** Changes when the user chooses the same result again. */
  visit?: number;
}

/** Scrolls the message list to a search result and highlights the matching words. */
export function useSearchMatch(
  container: RefObject<HTMLElement | null>,
  { messageId, match = '', visit }: SearchTarget,
): void {
  const { conversation, messages: list } = useConversationContext();
  const isOpen = useConversationState(({ phase }) => phase === 'open');
  useEffect(() => {
    const root = container.current;
    if (!messageId || !isOpen || !root) return undefined;
    const cleanup = new AbortController();
    const reveal = async (): Promise<void> => {
      await conversation.reveal(messageId);
      const row = findRow(conversation.getState().rows, messageId, match);
      if (!row || cleanup.signal.aborted) return;
      expandMatches(conversation, row, match);
      // The list receives newly loaded rows only with the next render.
      await nextFrame();
      list.current?.scrollToIndex(conversation.getState().rows.indexOf(row));
      await scrollToMatch(root, row.key, match, cleanup.signal);
    };
    reveal().catch(showErrorToast);
    const stopHighlighting = highlightMatches(root, messageId, match);
    return () => {
      cleanup.abort();
      stopHighlighting();
    };
  }, [container, conversation, list, messageId, match, visit, isOpen]);
}

/** Returns the row of the message that holds the best match, or its first row. */
function findRow(rows: readonly Row[], messageId: string, query: string): Row | undefined {
  const own = rows.filter(({ key, kind }) => isRowOf(messageId, key) && kind !== 'day');
  return (
    own.find((row) => findPhrase(textOf(row), query)) ??
    own.find((row) => findMatches(textOf(row), query).length > 0) ??
    own[0]
  );
}

function isRowOf(messageId: string, rowKey: string): boolean {
  return `${rowKey}:`.startsWith(`${messageId}:`);
}

function textOf(row: Row): string {
  if (row.kind === 'text') return row.text;
  if (row.kind === 'question') return extractSearchableTextFromParts(row.message.parts);
  return 'parts' in row ? extractSearchableTextFromParts(row.parts) : '';
}

function expandMatches(conversation: Conversation, row: Row, query: string): void {
  if (row.kind === 'question') conversation.setExpanded(`message:${row.key}`, true);
  if (row.kind !== 'steps') return;
  const hasMatch = (step: Step): boolean => {
    const text = extractSearchableTextFromParts(flattenSteps([step]).map(({ part }) => part));
    return findMatches(text, query).length > 0;
  };
  let steps: readonly Step[] = buildSteps(row.parts);
  for (let step; (step = steps.find(hasMatch)); steps = step.children) {
    conversation.setExpanded(`steps:${steps[0]?.key}`, true);
    conversation.setExpanded(`step:${step.key}`, true);
  }
}

/** Keeps the highlight up to date while rows come and go. Returns its disposal. */
function highlightMatches(root: HTMLElement, messageId: string, query: string): () => void {
  if (!query || typeof Highlight === 'undefined') return () => {};
  const update = (): void => {
    const rows = drawnRows(root).filter(({ dataset }) => isRowOf(messageId, dataset.row ?? ''));
    const ranges = rows.flatMap((row) => findRanges(row, (text) => findMatches(text, query)));
    CSS.highlights.set(highlightName, new Highlight(...ranges));
  };
  const observer = new MutationObserver(update);
  observer.observe(root, { childList: true, subtree: true });
  update();
  return () => {
    observer.disconnect();
    CSS.highlights.delete(highlightName);
  };
}

/** Centres the match once the list has stopped moving; a row can be several screens high. */
async function scrollToMatch(
  root: HTMLElement,
  rowKey: string,
  query: string,
  signal: AbortSignal,
): Promise<void> {
  let lastTop: number | undefined;
  let stillFrames = 0;
  for (let frame = 0; frame < maxFrames; frame++) {
    await nextFrame();
    if (signal.aborted) return;
    const row = drawnRows(root).find(({ dataset }) => dataset.row === rowKey);
    const top = row?.getBoundingClientRect().top;
    stillFrames = top === lastTop ? stillFrames + 1 : 0;
    lastTop = top;
    if (!row || stillFrames < settledFrames) continue;
    const range =
      findRanges(row, (text) => [findPhrase(text, query) ?? []].flat())[0] ??
      findRanges(row, (text) => findMatches(text, query))[0];
    return range && centre(range, root);
  }
}

/** Scrolls every box around the range, innermost first: command output scrolls inside of the list. */
function centre(range: Range, root: HTMLElement): void {
  for (let box = range.startContainer.parentElement; box && box !== root; box = box.parentElement) {
    if (getComputedStyle(box).overflowY !== 'auto') continue;
    const { top, height } = box.getBoundingClientRect();
    box.scrollTop += range.getBoundingClientRect().top - (top + height / 2);
  }
}

function findRanges(row: HTMLElement, find: (text: string) => TextRange[]): Range[] {
  const ranges: Range[] = [];
  const walker = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  for (let node; (node = walker.nextNode());) {
    for (const { start, end } of find(node.textContent ?? '')) {
      const range = new Range();
      range.setStart(node, start);
      range.setEnd(node, end);
      ranges.push(range);
    }
  }
  return ranges;
}

function drawnRows(root: HTMLElement): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>('[data-row]')];
}

function nextFrame(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => resolve()));
}
