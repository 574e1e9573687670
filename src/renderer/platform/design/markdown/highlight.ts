import highlighter from 'highlight.js/lib/common';
import excel from 'highlight.js/lib/languages/excel';
import powershell from 'highlight.js/lib/languages/powershell';

highlighter.registerLanguage('excel', excel);
highlighter.registerLanguage('powershell', powershell);

/** The highlighter would need minutes for a line of data that is much longer. */
const longLine = /^.{500}/m;

/**
 * Returns the code as safe HTML with the classes of `markdown.css`, or undefined for an unknown language and for code with
 * very long lines.
 */
export function highlight(code: string, language: string): string | undefined {
  if (!highlighter.getLanguage(language) || longLine.test(code)) return undefined;
  return highlighter.highlight(code, { language, ignoreIllegals: true }).value;
}
