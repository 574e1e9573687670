import { escapeHtml } from '#shared/escape-html.ts';

const maxTextLength = 20_000;

/** Joins the lines that have a value. */
export function lines(...texts: (string | false | null | undefined)[]): string {
  return texts.filter(Boolean).join('\n');
}

/** Returns "name: value", or nothing without a value. */
export function field(name: string, value: string | number | null | undefined): string | undefined {
  return value === undefined || value === null || value === '' ? undefined : `${name}: ${value}`;
}

/** Returns a part of a long text, and says where to go on. */
export function sliceText(text: string, offset = 0): string {
  const end = offset + maxTextLength;
  const part = text.slice(offset, end);
  const rest = text.length - end;
  return rest > 0 ? `${part}\n\n[${rest} more characters: continue with offset ${end}]` : part;
}

export function formatSize(bytes: number | null | undefined): string {
  if (bytes === undefined || bytes === null) return '';
  if (bytes < 1024) return `${bytes} B`;
  const kilobytes = bytes / 1024;
  return kilobytes < 1024
    ? `${Math.round(kilobytes)} KB`
    : `${(kilobytes / 1024).toFixed(1).replace(/\.0$/, '')} MB`;
}

/** Turns plain text into HTML that looks the same. */
export function textToHtml(text: string): string {
  return escapeHtml(text).replaceAll(/\r?\n/g, '<br>');
}
