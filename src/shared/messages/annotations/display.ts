import { isRecord } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  annotationResourceId,
  annotationSchema,
  isCurrentAnnotation,
  type Annotation,
  type LegacyAnnotation,
} from './records.ts';
import { annotationResources } from './resources.ts';
import { isSafeLegacyAnnotation } from './validate-part.ts';

export interface DesktopAnnotationAnchor {
  source: { id?: string; name?: string; type?: string };
  quote: string;
  section?: { title?: string; type?: string };
}

/** Returns the display data that the page stored with an annotation. */
export function readDesktopAnnotationDisplayAnchor(
  uiAnchor: unknown,
): DesktopAnnotationAnchor | undefined {
  const anchor = isRecord(uiAnchor) ? uiAnchor.desktopAnnotation : undefined;
  if (!isRecord(anchor) || anchor.version !== 1 || typeof anchor.quote !== 'string') {
    return undefined;
  }
  if (!isRecord(anchor.source)) return undefined;
  return {
    source: nonBlankTexts(anchor.source, ['id', 'name', 'type']),
    quote: anchor.quote,
    ...(isRecord(anchor.section) && { section: nonBlankTexts(anchor.section, ['title', 'type']) }),
  };
}

export interface AnnotationDisplayEntry {
  /** The index of the annotation's part in the message. */
  partIndex: number;
  /** The annotation's one-based position among those that can be shown. */
  number: number;
  annotationId: string;
  label: string;
  text: string;
}

/** Returns a message's annotations, numbered as the user sees them. Malformed ones are skipped. */
export function collectAnnotationDisplayEntries(
  parts: readonly MessagePart[],
): AnnotationDisplayEntry[] {
  const resources = annotationResources(parts, false, true);
  const entries: AnnotationDisplayEntry[] = [];
  parts.forEach((part, partIndex) => {
    if (part.type !== 'data-annotation') return;
    const data = isSafeLegacyAnnotation(part)
      ? part.data
      : annotationSchema.safeParse(part.data).data;
    if (!data) return;
    const number = entries.length + 1;
    const { name, texts } = isCurrentAnnotation(data)
      ? describe(data, resources.get(annotationResourceId(data.source.ref) ?? '')?.filename)
      : describeLegacy(data);
    entries.push({
      partIndex,
      number,
      annotationId: data.annotationId,
      label: `${number}. ${name}`,
      text: texts.filter(Boolean).join('\n\n'),
    });
  });
  return entries;
}

interface Description {
  name: string | undefined;
  texts: (string | undefined)[];
}

function describe(annotation: Annotation, filename: string | undefined): Description {
  const { source, target, capture, comment } = annotation;
  const anchor = readDesktopAnnotationDisplayAnchor(annotation.uiAnchor);
  const given = capture?.source.name || anchor?.source.name || source.title || filename;
  const section = capture?.section?.title ?? anchor?.section?.title;
  const quote = capture?.quote ?? anchor?.quote ?? target?.description;
  return { name: given || source.description || source.ref, texts: [section, quote, comment] };
}

function describeLegacy({ resource, target, comment, uiAnchor }: LegacyAnnotation): Description {
  const anchor = readDesktopAnnotationDisplayAnchor(uiAnchor);
  const section = anchor?.section ?? target?.value?.section;
  const title = isRecord(section) && typeof section.title === 'string' ? section.title : undefined;
  return {
    name: anchor?.source.name ?? resource.title ?? resource.ref,
    texts: [resource.ref, title, anchor?.quote ?? target?.description, comment],
  };
}

function nonBlankTexts<Key extends string>(
  record: Record<string, unknown>,
  keys: readonly Key[],
): Partial<Record<Key, string>> {
  const found = keys.flatMap((key) => {
    const text = record[key];
    return typeof text === 'string' && text.trim() ? [[key, text]] : [];
  });
  return Object.fromEntries(found) as Partial<Record<Key, string>>;
}
