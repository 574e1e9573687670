const maxSuggestions = 3;
const maxLineLength = 99;

const noSuggestion =
  /^(?:none|null|n\/a|no suggestions?|nothing to suggest|无|暂无建议|无建议|没有建议)[.。]?$/i;

/** Each pattern marks a line as a comment, a label or Markdown, rather than something a user would send. */
const rejectedLines = [
  /^done$/i,
  /^\(.*\)$|^\[.*\]$/,
  /^[A-Za-z_-]+:\s/,
  /\*\s*[^*\s][^*]*\*/,
  /^#{1,6}(?:\s|$)/,
  /^\|.*\|$/,
  /^(?:>|```|~~~)/,
  /[:：]$/,
  /^(?:项目|类型|标题|描述|现象|预期|实际|环境|补充|备注|总结|字段|值)\s*[:：]/,
];

export function shouldFilterSuggestion(line: string): boolean {
  return line.length > maxLineLength || rejectedLines.some((pattern) => pattern.test(line));
}

/** Returns up to three distinct suggestions from a model's answer, which has one on each line. */
export function parsePromptSuggestions(text: string | null | undefined): string[] {
  const lines = (text ?? '').split('\n').map(stripDecoration).filter(isValidSuggestionText);
  return [...new Set(lines)].slice(0, maxSuggestions);
}

export function isValidSuggestionText(text: string): boolean {
  return /^.+$/.test(text) && !noSuggestion.test(text) && !shouldFilterSuggestion(text);
}

function stripDecoration(line: string): string {
  return (
    line
      .trim()
      .replace(/^\d+\.(?!\d)\s*/, '')
      .replace(/^[-•]\s*/, '')
      // A quotation at only one end belongs to the text.
      .replace(/^["'“”‘’]([^"“”]*)["'“”‘’]$/, '$1')
      .trim()
  );
}
