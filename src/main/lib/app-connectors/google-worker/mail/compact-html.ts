const invisible = [
  ['<!--', '-->'],
  ['<head', '</head'],
  ['<style', '</style'],
  ['<script', '</script'],
] as const;

/** Returns the HTML of a mail without what only a browser needs, which is most of it. */
export function compactHtml(html: string): string {
  const visible = invisible.reduce((text, [start, end]) => removeBetween(text, start, end), html);
  return visible
    .replaceAll(/<\/?(?:font|img|span)\b[^<>]*>/gi, '')
    .replaceAll(/<([a-z][\w:-]*)\s([^<>]*)>/gi, (_tag, name: string, attributes: string) => {
      const [link] = /href=(?:"[^"]*"|'[^']*')/i.exec(attributes) ?? [];
      return link ? `<${name} ${link}>` : `<${name}>`;
    })
    .replaceAll(/\s+/g, ' ')
    .trim();
}

/** Mail comes from strangers, so this takes linear time even if an end is missing. */
function removeBetween(text: string, start: string, end: string): string {
  const lowered = text.toLowerCase();
  // A few characters get longer in lower case, which would shift the positions.
  const searched = lowered.length === text.length ? lowered : text;
  let kept = '';
  let from = 0;
  for (let at = searched.indexOf(start); at !== -1; at = searched.indexOf(start, from)) {
    kept += text.slice(from, at);
    const close = searched.indexOf(end, at);
    if (close === -1) return kept;
    from = searched.indexOf('>', close) + 1;
    if (from === 0) return kept;
  }
  return kept + text.slice(from);
}
