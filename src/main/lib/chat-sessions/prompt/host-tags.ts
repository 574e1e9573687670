/** Matches the start of the tags that the host adds to a user message. */
const hostTag =
  /<(?=\/?\s*(?:system-reminder|nk-agent-content|nuvikwork-annotation-context|user-pasted-text|user-pasted-image|user-attached-file|user-selected-text|user-selected-code|selected-profile-reference|connector-view)\b)/gi;

/** Escapes the host's tags in untrusted text, so that it cannot pose as the host. */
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

/** Wraps untrusted text in a tag that the text cannot close. */
export function taggedBlock(
  tag: string,
  attributes: Record<string, string>,
  content: string,
): string {
  const list = Object.entries(attributes).map(
    ([name, value]) => ` ${name}="${escapeAttribute(value)}"`,
  );
  const quoted = neutralizeHostTags(content).replaceAll(
    new RegExp(`<(?=/?\\s*${tag}\\b)`, 'gi'),
    '&lt;',
  );
  return `<${tag}${list.join('')}>\n${quoted}\n</${tag}>`;
}
