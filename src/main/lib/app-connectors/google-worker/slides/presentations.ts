import { randomUUID } from 'node:crypto';
import type { drive_v3 as Drive } from '@googleapis/drive';
import type { slides_v1 as Slides } from '@googleapis/slides';
import { type GoogleApi, toReply, withQuery } from '../google-api.ts';
import { buildEditorUrl, failureOf, requireText, resolveFileId } from '../drive/file-types.ts';
import { fileUrl } from '../drive/read-files.ts';
import { collectSlideTexts, listTables } from './slide-content.ts';

export interface PresentationTarget {
  presentation_id?: string;
  presentation_url?: string;
}

export async function getPresentation(
  google: GoogleApi,
  input: PresentationTarget,
): Promise<string> {
  const { id, title, slides } = await fetchPresentation(google, input, 'drive.get_presentation');
  return toReply({ presentationId: id, title, slides, url: buildEditorUrl('presentation', id) });
}

export async function getPresentationText(
  google: GoogleApi,
  input: PresentationTarget,
): Promise<string> {
  const label = 'drive.get_presentation_text';
  const { id, title, slides } = await fetchPresentation(google, input, label);
  const texts = slides.map((slide, index) => ({
    slideNumber: index + 1,
    text: collectSlideTexts(slide),
  }));
  return toReply({ presentationId: id, title, slides: texts });
}

export async function getPresentationTables(
  google: GoogleApi,
  input: PresentationTarget,
): Promise<string> {
  const label = 'drive.get_presentation_tables';
  const { id, title, slides } = await fetchPresentation(google, input, label);
  const tables = listTables(slides);
  return toReply({ presentationId: id, title, tables, total_tables: tables.length });
}

export async function getSlide(
  google: GoogleApi,
  input: PresentationTarget & { slide_object_id: string },
): Promise<string> {
  const label = 'drive.get_slide';
  const wanted = requireText(input.slide_object_id, 'slide_object_id', label);
  const { slides } = await fetchPresentation(google, input, label);
  const slide = slides.find(({ objectId }) => objectId === wanted);
  if (!slide) throw new Error(`${label}: slide_object_id '${wanted}' not found in presentation`);
  const { objectId, pageElements = [], slideProperties = {} } = slide;
  return toReply({ objectId, pageElements, slideProperties });
}

export async function getSlideThumbnail(
  google: GoogleApi,
  input: PresentationTarget & { slide_object_id: string; thumbnail_size?: string },
): Promise<string> {
  const label = 'drive.get_slide_thumbnail';
  const slide = requireText(input.slide_object_id, 'slide_object_id', label);
  const id = resolveFileId({ ...input }, 'presentation', label);
  const page = `${presentationUrl(google, id)}/pages/${encodeURIComponent(slide)}/thumbnail`;
  const url = withQuery(page, {
    'thumbnailProperties.thumbnailSize': input.thumbnail_size ?? 'MEDIUM',
  });
  const thumbnail = await google.json<Slides.Schema$Thumbnail>(url, failureOf(label));
  const { contentUrl, width, height } = thumbnail;
  return toReply({ contentUrl, width, height });
}

/** Copies a template. Drive names the copy if no title is given. */
export async function createPresentationFromTemplate(
  google: GoogleApi,
  input: {
    template_presentation_id?: string;
    template_presentation_url?: string;
    title?: string;
  },
): Promise<string> {
  const label = 'drive.create_presentation';
  const template = resolveFileId({ ...input }, 'template_presentation', label);
  const fields = 'id,name,mimeType,webViewLink';
  const url = withQuery(`${fileUrl(google, template)}/copy`, { fields, supportsAllDrives: true });
  const copy = await google.json<Drive.Schema$File>(url, failureOf(label), {
    method: 'POST',
    json: input.title ? { name: input.title } : {},
    operation: label,
  });
  const id = copy.id ?? '';
  const link = copy.webViewLink ?? buildEditorUrl('presentation', id);
  return toReply({ presentationId: id, title: copy.name, url: link });
}

export async function createBlankPresentation(
  google: GoogleApi,
  { title }: { title?: string },
): Promise<string> {
  const label = 'slides.create';
  const created = await google.json<Slides.Schema$Presentation>(
    `${google.endpoints.slides}/presentations`,
    failureOf(label),
    { method: 'POST', json: { title }, operation: label },
  );
  const id = created.presentationId ?? '';
  return toReply({
    presentationId: id,
    title: created.title,
    url: buildEditorUrl('presentation', id),
  });
}

/** Adds a slide with a title and a text after the last one. */
export async function addSlide(
  google: GoogleApi,
  input: PresentationTarget & { title: string; body?: string },
): Promise<string> {
  const { title, body } = input;
  const ids = { slide: toObjectId(), title: toObjectId(), body: toObjectId() };
  const texts = [
    { objectId: ids.title, text: title },
    ...(body ? [{ objectId: ids.body, text: body }] : []),
  ];
  await changePresentation(google, input, 'slides.add_slide', [
    {
      createSlide: {
        objectId: ids.slide,
        slideLayoutReference: { predefinedLayout: 'TITLE_AND_BODY' },
        placeholderIdMappings: [
          { layoutPlaceholder: { type: 'TITLE', index: 0 }, objectId: ids.title },
          { layoutPlaceholder: { type: 'BODY', index: 0 }, objectId: ids.body },
        ],
      },
    },
    ...texts.map((insertText) => ({ insertText })),
  ]);
  return toReply({ status: 'added', slideObjectId: ids.slide });
}

/** Replaces every occurrence, which also fills in the placeholders of a template. */
export async function replacePresentationText(
  google: GoogleApi,
  input: PresentationTarget & { find: string; replace_with: string },
): Promise<string> {
  const { find: text, replace_with: replaceText } = input;
  const [reply] = await changePresentation(google, input, 'slides.replace_text', [
    { replaceAllText: { containsText: { text, matchCase: true }, replaceText } },
  ]);
  const replaced = reply?.replaceAllText?.occurrencesChanged ?? 0;
  return toReply({ status: 'replaced', replaced });
}

async function fetchPresentation(google: GoogleApi, input: PresentationTarget, label: string) {
  const id = resolveFileId({ ...input }, 'presentation', label);
  const url = presentationUrl(google, id);
  const found = await google.json<Slides.Schema$Presentation>(url, failureOf(label));
  return { id: found.presentationId ?? id, title: found.title, slides: found.slides ?? [] };
}

async function changePresentation(
  google: GoogleApi,
  input: PresentationTarget,
  label: string,
  requests: Slides.Schema$Request[],
): Promise<Slides.Schema$Response[]> {
  const id = resolveFileId({ ...input }, 'presentation', label);
  const { replies } = await google.json<Slides.Schema$BatchUpdatePresentationResponse>(
    `${presentationUrl(google, id)}:batchUpdate`,
    failureOf(label),
    { method: 'POST', json: { requests }, operation: label },
  );
  return replies ?? [];
}

function presentationUrl(google: GoogleApi, id: string): string {
  return `${google.endpoints.slides}/presentations/${encodeURIComponent(id)}`;
}

/** Google wants a letter first and no hyphens at the start. */
function toObjectId(): string {
  return `slide_${randomUUID()}`;
}
