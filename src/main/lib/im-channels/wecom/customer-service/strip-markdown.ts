/** Returns Markdown as the plain text that WeCom's customer service can show. */
export function stripMarkdown(text: string): string {
  return text
    .replaceAll(/```[^]*?```/g, (block) => block.split('\n').slice(1, -1).join('\n'))
    .replaceAll(/`([^`]+)`/g, '$1')
    .replaceAll(/\*\*(?=[^*])(.+?)\*\*/g, '$1')
    .replaceAll(/__(?=[^_])(.+?)__/g, '$1')
    .replaceAll(/\*([^*\n]+)\*/g, '$1')
    .replaceAll(/_([^_\n]+)_/g, '$1')
    .replaceAll(/~~(.+?)~~/g, '$1')
    .replaceAll(/^#{1,6}\s+/gm, '')
    .replaceAll(/!\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replaceAll(/\[([^[\]]+)\]\(([^()]*)\)/g, '$1 ($2)')
    .replaceAll(/^> ?/gm, '')
    .replaceAll(/^(?:-{3,}|\*{3,}|_{3,})[ \t]*$/gm, '')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim();
}
