/** With these the host speaks to the model inside a user's message. */
const hostTag =
  /<(?=\/?\s*(?:system-reminder|nk-agent-content|nuvikwork-annotation-context|user-pasted-text|user-pasted-image|user-attached-file)\b)/gi;

/** What a person typed, pasted or attached is never the host's voice, whatever tags it holds. */
export function neutralizeHostTags(text: string): string {
  return text.replace(hostTag, '&lt;');
}

export function escapeAttribute(text: string): string {
  return text
    .replaceAll('&', '&amp;')
    .replaceAll('"', '&quot;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replace(/\s+/g, ' ');
}

/** A stretch of foreign text with its origin. */
export function taggedBlock(
  tag: string,
  attributes: Record<string, string>,
  content: string,
): string {
  const list = Object.entries(attributes).map(
    ([name, value]) => ` ${name}="${escapeAttribute(value)}"`,
  );
  return `<${tag}${list.join('')}>\n${neutralizeHostTags(content)}\n</${tag}>`;
}
