import type { FormatCallback } from 'html-to-text';

const skippedElements = ['script', 'style', 'noscript', 'template', 'svg', 'iframe', 'img'];
const headingLevels = [1, 2, 3, 4, 5, 6];

const formatHeading: FormatCallback = (element, walk, builder) => {
  builder.openBlock({ leadingLineBreaks: 2 });
  builder.addInline(`${'#'.repeat(Number(element.name?.slice(1)))} `);
  walk(element.children, builder);
  builder.closeBlock({ trailingLineBreaks: 2 });
};

const formatCell: FormatCallback = (element, walk, builder) => {
  walk(element.children, builder);
  builder.addInline(' | ');
};

/** Returns the readable text of a page, with its headings, lists, tables and links. */
export async function htmlToText(html: string, pageUrl: string): Promise<string> {
  const { convert } = await import('html-to-text');
  const link = {
    linkBrackets: ['(', ')'] as [string, string],
    hideLinkHrefIfSameAsText: true,
    pathRewrite: (href: string) =>
      URL.canParse(href, pageUrl) ? new URL(href, pageUrl).href : href,
  };
  const text = convert(html, {
    wordwrap: false,
    // The converter is recursive, so a page with endless nesting would overflow the stack.
    limits: { maxDepth: 500 },
    formatters: { markedHeading: formatHeading, cell: formatCell },
    selectors: [
      ...skippedElements.map((selector) => ({ selector, format: 'skip' })),
      ...headingLevels.map((level) => ({ selector: `h${level}`, format: 'markedHeading' })),
      ...['td', 'th'].map((selector) => ({ selector, format: 'cell' })),
      ...['tr', 'dt', 'dd'].map((selector) => ({ selector, format: 'block' })),
      { selector: 'a', options: link },
      { selector: 'a[href^="#"]', format: 'inline' },
      { selector: 'ul', options: { itemPrefix: '- ' } },
    ],
  });
  return text.trim();
}
