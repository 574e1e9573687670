import { isRecord } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  annotationResourceId,
  isCurrentAnnotation,
  type Annotation,
  type LegacyAnnotation,
} from './records.ts';
import { annotationResources } from './resources.ts';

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
  annotationId: string;
  label: string;
  text: string;
}

/** Returns a message's annotations, numbered as the user sees them. */
export function collectAnnotationDisplayEntries(
  parts: readonly MessagePart[],
): AnnotationDisplayEntry[] {
  const resources = annotationResources(parts, false);
  const entries: AnnotationDisplayEntry[] = [];
  parts.forEach((part, partIndex) => {
    if (part.type !== 'data-annotation') return;
    const { data } = part;
    const { name, texts } = isCurrentAnnotation(data)
      ? describe(data, resources.get(annotationResourceId(data.source.ref) ?? '')?.filename)
      : describeLegacy(data);
    entries.push({
      partIndex,
      annotationId: data.annotationId,
      label: `${entries.length + 1}. ${name}`,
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
