import { isRecord } from '#shared/json.ts';

/** The MIME type of a view's document. */
export const MCP_APP_HTML_TYPE = 'text/html;profile=mcp-app';
export const MAX_HTML_BYTES = 8 * 1024 * 1024;

export interface HtmlResource {
  text: string;
  /** The resource's metadata. */
  _meta?: Record<string, unknown>;
}

/** Returns the view's document from a `resources/read` result, or undefined if it is empty. */
export function resolveLegacyMcpAppHtmlResource(
  result: unknown,
  uri: string,
): HtmlResource | undefined {
  if (!isRecord(result) || !Array.isArray(result.contents)) {
    throw new Error('MCP App resource response is invalid');
  }
  const contents = result.contents.filter(isRecord);
  if (contents.length === 0) return undefined;
  const content = selectContent(contents, uri);
  const { text, blob, _meta: meta } = content;
  if ((typeof text === 'string') === (typeof blob === 'string')) {
    throw new Error('MCP App resource must contain exactly one of text or blob');
  }
  const html = typeof text === 'string' ? text : decodeHtmlBlob(content);
  if (html === '') return undefined;
  return { text: html, ...(isRecord(meta) && { _meta: meta }) };
}

function selectContent(
  contents: readonly Record<string, unknown>[],
  uri: string,
): Record<string, unknown> {
  const [path = uri] = uri.split('?');
  const withUri = (wanted: string) => contents.filter((content) => content.uri === wanted);
  const exact = withUri(uri);
  const matches = exact.length > 0 ? exact : withUri(path);
  if (matches.length > 1) throw new Error('MCP App resource URI was returned more than once');
  const [only, ...others] = contents;
  const isUnnamed =
    others.length === 0 && only?.uri === undefined && typeof only?.text === 'string';
  const found = matches[0] ?? (isUnnamed ? only : undefined);
  if (!found) throw new Error('MCP App resource response does not match the requested URI');
  return found;
}

/** Returns the HTML text of a content that is encoded as base64. */
export function decodeHtmlBlob({ mimeType, blob }: Record<string, unknown>): string {
  const type = typeof mimeType === 'string' ? mimeType.trim().toLowerCase() : '';
  if (type !== MCP_APP_HTML_TYPE) {
    throw new Error('MCP App blob resource must declare the MCP App HTML MIME type');
  }
  const encoded = typeof blob === 'string' ? blob : '';
  const tooLarge = 'MCP App blob resource exceeds the HTML size limit';
  if (encoded.length > Math.ceil(MAX_HTML_BYTES / 3) * 4) throw new Error(tooLarge);
  const notBase64 = 'MCP App resource blob is not valid base64';
  if (encoded.length === 0 || encoded.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(encoded)) {
    throw new Error(notBase64);
  }
  const padding = encoded.length - encoded.replace(/(?<!=)=+$/, '').length;
  if ((encoded.length / 4) * 3 - padding > MAX_HTML_BYTES) throw new Error(tooLarge);
  const bytes = Buffer.from(encoded, 'base64');
  if (bytes.toString('base64') !== encoded) throw new Error(notBase64);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch (cause) {
    throw new Error('MCP App resource blob is not valid UTF-8', { cause });
  }
}
