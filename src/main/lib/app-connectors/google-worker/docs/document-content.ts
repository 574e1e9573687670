import type { docs_v1 as Docs } from '@googleapis/docs';
import { type GoogleApi, withQuery } from '../google-api.ts';
import { failureOf } from '../drive/file-types.ts';

type Element = Docs.Schema$StructuralElement;

export interface DocumentContent {
  documentId: string;
  title?: string | null;
  content: Element[];
}

export interface TextRange {
  startIndex: number;
  endIndex: number;
  text: string;
}

/** Returns the content of the first tab, or of the tab that is named. An unknown tab has no content. */
export async function fetchGoogleDocumentContent(
  google: GoogleApi,
  id: string,
  tabId?: string,
): Promise<DocumentContent> {
  const url = withQuery(documentUrl(google, id), {
    // Tabs lie within each other to any depth, which a list of their fields cannot express.
    fields: `documentId,title,${tabId ? 'tabs' : 'body(content)'}`,
    includeTabsContent: tabId !== undefined,
  });
  const document = await google.json<Docs.Schema$Document>(url, failureOf('docs.documents.get'));
  const tab = listTabs(document.tabs).find(({ tabProperties }) => tabProperties?.tabId === tabId);
  const body = tabId ? tab?.documentTab?.body : document.body;
  return {
    documentId: document.documentId ?? id,
    title: document.title,
    content: body?.content ?? [],
  };
}

export function documentUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.docs}/documents/${encodeURIComponent(id)}`;
}

/** Lists tabs, each before those that lie below it. */
export function listTabs(tabs: readonly Docs.Schema$Tab[] = []): Docs.Schema$Tab[] {
  return tabs.flatMap((tab) => [tab, ...listTabs(tab.childTabs)]);
}

/** Returns the text of a document, with the cells of a table row on one line. */
export function toPlainText(content: readonly Element[] = []): string {
  return content
    .map(({ paragraph, table, tableOfContents }) => {
      if (paragraph) return textOf(paragraph);
      if (tableOfContents) return toPlainText(tableOfContents.content);
      return (table?.tableRows ?? []).map((row) => `${toRow(row).join('\t')}\n`).join('');
    })
    .join('');
}

export function toRow({ tableCells = [] }: Docs.Schema$TableRow): string[] {
  return tableCells.map(({ content = [] }) =>
    content
      .map(({ paragraph }) => (paragraph ? textOf(paragraph) : ''))
      .join('')
      .trim(),
  );
}

export function listParagraphs(content: readonly Element[]): TextRange[] {
  return content.flatMap(({ startIndex, endIndex, paragraph }) =>
    paragraph
      ? { startIndex: startIndex ?? 0, endIndex: endIndex ?? 0, text: textOf(paragraph) }
      : [],
  );
}

/** Finds every occurrence in the paragraphs, including overlapping ones. Tables are not searched. */
export function findTextRanges(content: readonly Element[], wanted: string): TextRange[] {
  let text = '';
  // Pictures and other objects take up places between the texts, so each character has its own index.
  const indexes: number[] = [];
  for (const { paragraph } of content) {
    for (const { startIndex, textRun } of paragraph?.elements ?? []) {
      const run = textRun?.content ?? '';
      for (let offset = 0; offset < run.length; offset++) indexes.push((startIndex ?? 0) + offset);
      text += run;
    }
  }
  const ranges: TextRange[] = [];
  for (let at = text.indexOf(wanted); at !== -1; at = text.indexOf(wanted, at + 1)) {
    const endIndex = indexes[at + wanted.length - 1]! + 1;
    ranges.push({ startIndex: indexes[at]!, endIndex, text: wanted });
  }
  return ranges;
}

function textOf({ elements = [] }: Docs.Schema$Paragraph): string {
  return elements.map(({ textRun }) => textRun?.content ?? '').join('');
}
