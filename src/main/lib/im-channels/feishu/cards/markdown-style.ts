/** A longer fence can hold a shorter one. */
const codeBlock = /(`{3,})[\s\S]*?(?:\1|$)/g;
const placeholder = /___CB_(\d+)___/g;
const largeHeading = /^#{1,3} /m;
const headingPair = /^(#{4,5} .*)\n{1,2}(#{4,5} )/gm;
const tableUnderText = /^([^|\n].*)\n(?=\|.+\|)/gm;
const tableRows = String.raw`(?:^\|.*\|[^\S\n]*(?:\n|$))+`;
const tableAfterBlankLine = new RegExp(String.raw`(?<=\n\n)${tableRows}`, 'gm');
const table = new RegExp(tableRows, 'gm');
const textBeforeTable = /^(?!#{4,5} |\*\*)(.+)\n\n<br>\n\n(?=\|)/gm;
const boldTextBeforeTable = /^(\*\*.*)\n\n<br>\n\n(?=\|)/gm;
const gapAfterTable = /^([^|\n\r\u2028\u2029]*\|.*)\n\n<br>\n(?!#{4,5} |\*\*)/gm;

/** Adjusts an agent's Markdown to the smaller headings and tighter spacing of a card. */
export function optimizeMarkdownStyle(markdown: string): string {
  const codeBlocks: string[] = [];
  let text = markdown.replaceAll(codeBlock, (block) => `___CB_${codeBlocks.push(block) - 1}___`);
  if (largeHeading.test(markdown)) {
    text = text.replaceAll(/^#{2,6} /gm, '##### ').replaceAll(/^# /gm, '#### ');
  }
  return text
    .replaceAll(headingPair, '$1\n<br>\n$2')
    .replaceAll(tableUnderText, '$1\n\n')
    .replaceAll(tableAfterBlankLine, '<br>\n\n$&')
    .replaceAll(table, '$&\n<br>\n')
    .replaceAll(textBeforeTable, '$1\n<br>\n')
    .replaceAll(boldTextBeforeTable, '$1\n<br>\n\n')
    .replaceAll(gapAfterTable, '$1\n<br>\n')
    .replaceAll(placeholder, (mark, index) =>
      codeBlocks[index] === undefined ? mark : `\n<br>\n${codeBlocks[index]}\n<br>\n`,
    )
    .replaceAll(/\n{3,}/g, '\n\n');
}
