import { isRecord, parseJson, repairJson } from '#shared/json.ts';
import type { TextKey, Translator } from '#shared/locale/translate.ts';
import { readPictureTag } from '#shared/markdown-pictures.ts';

/** What an office script gets: the arguments after the document's name, and its standard input. */
export interface DocumentInput {
  args: readonly string[];
  input: string;
}

/** Lines of text to compare. */
interface Change {
  before: string;
  after: string;
}

/** A new document as Markdown, or the passages that change in an existing one. */
export type DocumentPreview = { content: string } | { changes: Change[] };

/** In an operation, these fields hold new content. The others say where it goes. */
const contentFields = new Set(
  'with markdown text texts cells rows value fields format name file title'.split(' '),
);
/** These fields only say what something looks like. */
const styleFields = new Set(
  'bold color fill align wrap box x y width size layout type categories values stacked'.split(' '),
);
/** The options of the scripts that take no value. */
const flags = new Set(['landscape', 'overwrite']);
const aligningTag = String.raw`</?(?:center|div|p)(?: (?:align|style)=["']?(?:text-align: ?)?(?:left|center|right);?["']?)?>`;
/** Includes the empty lines below a tag that stands alone. */
const aligningTags = new RegExp(`^${aligningTag}\n+|${aligningTag}`, 'gim');
const maxShownRows = 200;
/** With such a number format, a cell shows digits that are not its value's. */
const ownDigits = /[1-9]/;

/** Describes what an office script writes, from its input: Markdown, a workbook in JSON or a list of operations. */
export function previewDocument({ args, input }: DocumentInput, t: Translator): DocumentPreview {
  const value = parseJson(repairJson(input));
  if (Array.isArray(value))
    return { changes: value.map((operation) => describeOperation(operation, t)) };
  const sheets = isRecord(value) && Array.isArray(value.sheets) ? value.sheets : undefined;
  const body = sheets
    ? sheets.filter(isRecord).map((sheet) => describeSheet(sheet, t))
    : [showFootnotes(namePictures(removeTags(input), t))];
  return { content: joinBlocks([describeOptions(args, t), describeCharts(joinBlocks(body), t)]) };
}

function describeOperation(operation: unknown, t: Translator): Change {
  const { op, find, sheet, ...fields } = isRecord(operation) ? operation : { op: operation };
  const entries = Object.entries(fields);
  const key = `permissions.edit.${String(op)}`;
  const place = entries
    .filter(([name]) => !contentFields.has(name) && !styleFields.has(name))
    .map(([name, value]) => describePlace(String(op), name, toLines(value), t));
  const where = [sheet === undefined ? [] : toLines(sheet), place].flat().join(', ');
  const heading = joinLines(t.has(key) ? t(key as TextKey) : String(op)) + (where && `: ${where}`);
  if (String(op).startsWith('delete')) return { before: heading, after: '' };
  const content = entries
    .filter(([name]) => contentFields.has(name))
    .map(([name, value]) => {
      const text = toLines(value);
      if (name !== 'markdown') return text;
      return toPlainText(describeCharts(namePictures(removeTags(text), t), t));
    });
  const before = find === undefined ? '' : toLines(find);
  const after = joinLines(...content);
  // Without content of its own, the operation itself is what is new.
  if (!before && !after) return { before: '', after: heading };
  return { before: joinLines(heading, before), after: joinLines(heading, after) };
}

function describePlace(op: string, name: string, value: string, t: Translator): string {
  const counted = /Slide|Row/.exec(op)?.[0] ?? 'Block';
  const key = `permissions.place.${name === 'after' ? `after${counted}` : name}`;
  return t.has(key) ? t(key as 'permissions.place.row', { value }) : `${name} ${value}`;
}

/** Shows rows of cells as lines, and named values below each other. */
function toLines(value: unknown): string {
  if (Array.isArray(value)) {
    const isRow = !value.some((item) => typeof item === 'object' && item !== null);
    return value.map(toLines).join(isRow ? ' | ' : '\n');
  }
  if (typeof value === 'string') return value;
  if (!isRecord(value)) return value === null ? '' : JSON.stringify(value);
  return Object.entries(value)
    .map(([name, inner]) => `${name}: ${toLines(inner)}`)
    .join('\n');
}

/** Draws a sheet's cells as a table, and names what else is on it. */
function describeSheet(sheet: Record<string, unknown>, t: Translator): string {
  const { name, csv, rows = [], total, columns, formats, charts, pictures } = sheet;
  const all = [rows, total ? [total] : []].flat().filter(Array.isArray) as unknown[][];
  const [header = []] = all;
  const describeFormat = (place: string, format: unknown): string[] =>
    typeof format === 'string' && ownDigits.test(format)
      ? [t('permissions.preview.format', { place, format })]
      : [];
  const rules = Object.entries(isRecord(columns) ? columns : {}).flatMap(([letter, column]) => {
    if (!isRecord(column)) return [];
    const title = toLines(column.header ?? header[toColumnIndex(letter)] ?? letter);
    const formula = toLines(column.formula ?? '');
    return [
      ...(formula || column.header !== undefined
        ? [t('permissions.preview.formula', { column: title, formula })]
        : []),
      ...describeFormat(title, column.format),
    ];
  });
  const listOf = (items: unknown): Record<string, unknown>[] =>
    Array.isArray(items) ? items.filter(isRecord) : [];
  const others = [
    ...(csv === undefined ? [] : [t('permissions.preview.csv', { file: toLines(csv) })]),
    ...rules,
    ...listOf(formats).flatMap(({ range, format }) => describeFormat(toLines(range), format)),
    ...listOf(charts).map(({ title }) => nameChart(title, t)),
    ...listOf(pictures).map(({ file }) =>
      t('permissions.preview.picture', { file: toLines(file) }),
    ),
  ];
  return joinBlocks([
    `### ${escapeMarkdown(toLines(name))}`,
    drawTable(all, t),
    ...others.map(escapeMarkdown),
  ]);
}

function toColumnIndex(letters: string): number {
  return Array.from(letters).reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function nameChart(title: unknown, t: Translator): string {
  return t('permissions.preview.chart', { title: toLines(title ?? '') });
}

function drawTable(rows: readonly unknown[][], t: Translator): string {
  const width = Math.max(0, ...rows.map(({ length }) => length));
  if (width === 0) return '';
  const toRow = (cells: readonly unknown[]): string =>
    `| ${Array.from({ length: width }, (_, index) => drawCell(cells[index])).join(' | ')} |`;
  const [header = [], ...others] = rows;
  const hidden = others.length - maxShownRows;
  return joinBlocks([
    [toRow(header), `|${' --- |'.repeat(width)}`, ...others.slice(0, maxShownRows).map(toRow)].join(
      '\n',
    ),
    hidden > 0 ? t('permissions.preview.moreRows', { count: hidden }) : '',
  ]);
}

function drawCell(value: unknown): string {
  return value === undefined ? '' : escapeMarkdown(toLines(value).replaceAll(/\s+/g, ' '));
}

/** Removes the tags that align text or break lines. Any other stays, because its text could be part of the document. */
function removeTags(markdown: string): string {
  return markdown.replaceAll(/<br ?\/?>/gi, '  \n').replaceAll(aligningTags, '');
}

/** Names the files of pictures that are written in HTML, which a card would show as code. */
function namePictures(markdown: string, t: Translator): string {
  return markdown.replaceAll(/<img\b[^<>]*>/gi, (html) =>
    t('permissions.preview.picture', { file: escapeMarkdown(readPictureTag(html).url) }),
  );
}

/** Makes footnotes ordinary text, because a card leaves out those to which nothing refers, and a document does not. */
function showFootnotes(markdown: string): string {
  return markdown.replaceAll(/\[\^([^[\]\s]+)\](:?)/g, '($1)');
}

/** Replaces the data of charts in Markdown by tables. */
function describeCharts(markdown: string, t: Translator): string {
  return markdown.replaceAll(/^```chart\n((?:(?!```)[^])*?)\n```$/gm, (block, json: string) => {
    const chart = parseJson(json);
    if (!isRecord(chart) || !Array.isArray(chart.series)) return block;
    const { title, categories, series } = chart;
    const columns = series.filter(isRecord).map(({ name, values }) => [name, values].flat());
    const names = ['', categories ?? []].flat();
    const rows = names.map((name, row) => [name, ...columns.map((column) => column[row])]);
    return joinBlocks([escapeMarkdown(nameChart(title, t)), drawTable(rows, t)]);
  });
}

/** Lists what the arguments add to the input, such as a page header or the files to join. */
function describeOptions(args: readonly string[], t: Translator): string {
  const lines: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const [, name, given] = /^--([\w-]+)(?:=([^]*))?$/.exec(args[index]!) ?? [];
    if (name === undefined) {
      const [, file = '', pages] = /^(.*?)(?::([\d,-]+))?$/s.exec(args[index]!)!;
      const part = pages ? `, ${t('permissions.place.pages', { value: pages })}` : '';
      lines.push(`- ${escapeMarkdown(file + part)}`);
      continue;
    }
    const hasValue = given === undefined && !flags.has(name);
    const text = escapeMarkdown((hasValue ? args[++index] : given) ?? '');
    if (name === 'header') lines.push(t('permissions.preview.header', { text }));
    if (name === 'footer') lines.push(t('permissions.preview.footer', { text }));
  }
  return lines.join('\n');
}

/** Removes the marks of headings and emphasis, and the lines below the headers of tables. */
function toPlainText(markdown: string): string {
  return markdown
    .replaceAll(/^#{1,6} |\*\*|^\|(?: ?:?-+:? ?\|)+\n|^\| | \|$/gm, '')
    .replaceAll(/&#(\d+);/g, (_reference, code) => String.fromCharCode(Number(code)));
}

/** Uses character references, because a backslash before a bracket begins a formula. */
function escapeMarkdown(text: string): string {
  return text.replaceAll(/[\\`*_[\]<>|~#$&]/g, (mark) => `&#${mark.charCodeAt(0)};`);
}

function joinBlocks(texts: readonly string[]): string {
  return texts
    .map((text) => text.trim())
    .filter(Boolean)
    .join('\n\n');
}

function joinLines(...texts: string[]): string {
  return texts.filter(Boolean).join('\n');
}
