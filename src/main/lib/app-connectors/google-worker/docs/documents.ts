import type { docs_v1 as Docs } from '@googleapis/docs';
import { cutText, type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { continueChange } from '../../worker-kit/unfinished-change.ts';
import { buildEditorUrl, failureOf, requireText, resolveFileId } from '../drive/file-types.ts';
import {
  documentUrl,
  fetchGoogleDocumentContent,
  findTextRanges,
  listParagraphs,
  listTabs,
  toPlainText,
  toRow,
} from './document-content.ts';

export interface DocumentTarget {
  document_id?: string;
  document_url?: string;
  tab_id?: string;
}

/**
 * Returns the text of all tabs. `include_body` adds the structure of the first one with the positions of its elements,
 * which is many times as long as the text.
 */
export async function getDocument(
  google: GoogleApi,
  input: DocumentTarget & { offset?: number; include_body?: boolean },
): Promise<string> {
  const label = 'drive.get_document';
  const { offset = 0, include_body: includesBody = true } = input;
  const id = resolveFileId({ ...input }, 'document', label);
  // Without this, Google leaves out all tabs but the first.
  const url = withQuery(documentUrl(google, id), { includeTabsContent: true });
  const document = await google.json<Docs.Schema$Document>(url, failureOf(label));
  const tabs = listTabs(document.tabs);
  const { title, revisionId, body = tabs[0]?.documentTab?.body ?? {} } = document;
  const documentId = document.documentId ?? id;
  const texts = tabs.map(({ tabProperties, documentTab }) =>
    [tabProperties?.title, toPlainText(documentTab?.body?.content)].join('\n\n'),
  );
  const hasTabs = tabs.length > 1;
  const text = hasTabs ? texts.join('\n') : toPlainText(body.content);
  return toReply({
    documentId,
    title,
    revisionId,
    // The other tools work in the first tab unless they get the id of another.
    ...(hasTabs && {
      tabs: tabs.map(({ tabProperties }) => ({
        tab_id: tabProperties?.tabId,
        title: tabProperties?.title,
      })),
    }),
    ...(includesBody && { body }),
    ...cutText(text, offset),
    url: buildEditorUrl('document', documentId),
  });
}

export async function getDocumentTables(google: GoogleApi, input: DocumentTarget): Promise<string> {
  const id = resolveFileId({ ...input }, 'document', 'drive.get_document_tables');
  const { documentId, title, content } = await fetchGoogleDocumentContent(google, id, input.tab_id);
  const tables = content.flatMap(({ table, startIndex, endIndex }) => {
    if (!table) return [];
    const rows = (table.tableRows ?? []).map(toRow);
    return { startIndex: startIndex ?? 0, endIndex: endIndex ?? 0, rows };
  });
  return toReply({ documentId, title, tables });
}

/** With `instance`, only that match is returned, counted from 1. */
export async function findGoogleDocumentTextRange(
  google: GoogleApi,
  input: DocumentTarget & { text_to_find: string; instance?: number },
): Promise<string> {
  const label = 'drive.find_document_text_range';
  const wanted = requireText(input.text_to_find, 'text_to_find', label);
  const id = resolveFileId({ ...input }, 'document', label);
  const { tab_id: tabId, instance = 0 } = input;
  const { content } = await fetchGoogleDocumentContent(google, id, tabId);
  const matches = findTextRanges(content, wanted).map(({ startIndex, endIndex, text }) => ({
    startIndex,
    endIndex,
    tabId,
    text,
  }));
  return toReply({ matches: instance > 0 ? matches.slice(instance - 1, instance) : matches });
}

export async function getDocumentParagraphRange(
  google: GoogleApi,
  input: DocumentTarget & { index_within: number },
): Promise<string> {
  const id = resolveFileId({ ...input }, 'document', 'drive.get_document_paragraph_range');
  const { tab_id: tabId, index_within: index } = input;
  const { content } = await fetchGoogleDocumentContent(google, id, tabId);
  const paragraph = listParagraphs(content).find(
    ({ startIndex, endIndex }) => startIndex <= index && index < endIndex,
  );
  return toReply({ paragraph: paragraph ?? null });
}

export async function createDocument(
  google: GoogleApi,
  { title, text }: { title: string; text?: string },
): Promise<string> {
  const label = 'docs.create';
  const url = `${google.endpoints.docs}/documents`;
  const request = { method: 'POST', json: { title }, operation: label };
  const { documentId } = await google.json<Docs.Schema$Document>(url, failureOf(label), request);
  const id = documentId ?? '';
  const editor = buildEditorUrl('document', id);
  if (text) {
    await continueChange(`${editor} was created, still without its text`, () =>
      changeDocument(google, id, label, [{ insertText: { text, location: { index: 1 } } }]),
    );
  }
  return toReply({ documentId: id, title, url: editor });
}

/** Inserts text at an index, or at the end. */
export async function insertDocumentText(
  google: GoogleApi,
  input: DocumentTarget & { text: string; index?: number },
): Promise<string> {
  const label = 'docs.insert_text';
  const id = resolveFileId({ ...input }, 'document', label);
  const { text, index, tab_id: tabId } = input;
  const place =
    index === undefined ? { endOfSegmentLocation: { tabId } } : { location: { index, tabId } };
  await changeDocument(google, id, label, [{ insertText: { text, ...place } }]);
  return toReply({ status: 'inserted', documentId: id });
}

/** Replaces every occurrence, in all tabs unless one is named. */
export async function replaceDocumentText(
  google: GoogleApi,
  input: DocumentTarget & { find: string; replace_with: string },
): Promise<string> {
  const label = 'docs.replace_text';
  const id = resolveFileId({ ...input }, 'document', label);
  const { find, replace_with: replaceText, tab_id: tabId } = input;
  const replaceAllText = {
    containsText: { text: find, matchCase: true },
    replaceText,
    ...(tabId && { tabsCriteria: { tabIds: [tabId] } }),
  };
  const { replies = [] } = await changeDocument(google, id, label, [{ replaceAllText }]);
  const replaced = replies[0]?.replaceAllText?.occurrencesChanged ?? 0;
  return toReply({ status: 'replaced', documentId: id, replaced });
}

async function changeDocument(
  google: GoogleApi,
  id: string,
  label: string,
  requests: Docs.Schema$Request[],
): Promise<Docs.Schema$BatchUpdateDocumentResponse> {
  const url = `${documentUrl(google, id)}:batchUpdate`;
  return google.json(url, failureOf(label), {
    method: 'POST',
    json: { requests },
    operation: label,
  });
}
