import { findRemovedFiles } from '#shared/artifacts/removed-files.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord } from '#shared/json.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** A file or link that an answer produced. */
export interface Product {
  name: string;
  /** Set for a local file. */
  path?: string;
  /** Set for a link. */
  url?: string;
}

export function isProductSource(part: MessagePart): boolean {
  if (part.type === 'artifact-link') return true;
  if (part.type === 'artifact')
    return part.disposition !== 'discovered' || part.mediaType !== 'file';
  return isFileChange(part) && part.state === 'output-available';
}

/** Lists each file that is left once, ordered by its last change. */
export function listProducts(sources: readonly MessagePart[]): Product[] {
  const products = new Map<string, Product>();
  const removed = findRemovedFiles(sources);
  for (const source of sources) {
    const product = readProduct(source);
    const place = product?.path ?? product?.url;
    if (!product || !place || removed.has(place)) continue;
    products.delete(place);
    products.set(place, product);
  }
  return [...products.values()];
}

function readProduct(part: MessagePart): Product | undefined {
  if (part.type === 'artifact') {
    const { path, url, fileName } = part;
    return { name: fileName ?? fileNameOf(path ?? url ?? ''), path, url };
  }
  if (part.type === 'artifact-link') {
    const { targetUrl, title } = part.eventData;
    return { name: typeof title === 'string' ? title : targetUrl, url: targetUrl };
  }
  if (!isFileChange(part) || !isRecord(part.input)) return undefined;
  const done = isRecord(part.output) ? part.output.filePath : undefined;
  const path = typeof done === 'string' ? done : String(part.input.file_path);
  return { name: fileNameOf(path), path };
}

function isFileChange(part: MessagePart): part is ToolPart {
  return part.type === 'tool-Write' || part.type === 'tool-Edit';
}
