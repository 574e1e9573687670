import type Database from 'better-sqlite3';

/** A table, index, trigger or view, as SQLite lists it. */
export interface SchemaObject {
  readonly type: string;
  readonly name: string;
  readonly sql: string;
}

const comment = String.raw`--[^\n]*|/\*[^]*?(?:\*/|$)`;
const blob = String.raw`x'(?:[\da-f]{2})*'`;
const quoted = /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]?/.source;
const decimal = String.raw`(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?`;
const word = String.raw`[a-z_][\w$]*`;
const operator = String.raw`->>|->|\|\||<=|>=|!=|==|<>|\S`;
const sqlToken = new RegExp(
  `(?:${comment})|(${blob}|${quoted}|0x[\\da-f]+|${decimal}|${word}|${operator})`,
  'gi',
);

interface SqlToken {
  readonly text: string;
  readonly offset: number;
}

/** Splits a statement into its tokens, without comments and white space. */
function readSchemaSqlTokenPositions(sql: string): readonly SqlToken[] {
  return Array.from(sql.matchAll(sqlToken)).flatMap(({ 1: text, index }) =>
    text === undefined ? [] : [{ text, offset: index }],
  );
}

const plainName = /^[a-z_][\w$]*$/i;

/** Names and keywords mean the same in any case, and names also in any quotes. Texts stay as they are. */
function normalizeSchemaSqlToken(token: string): string {
  if (token.startsWith("'")) return token;
  const name = /^["`[]/.test(token) ? token.slice(1, -1) : '';
  return (plainName.test(name) ? name : token).toLowerCase();
}

function normalizeSql(sql: string): string {
  return joinTokens(readSchemaSqlTokenPositions(sql));
}

function joinTokens(tokens: readonly SqlToken[]): string {
  return tokens.map(({ text }) => normalizeSchemaSqlToken(text)).join(' ');
}

interface TableDefinition {
  readonly header: string;
  /** The definition of each column, by its name. */
  readonly columns: ReadonlyMap<string, string>;
  readonly constraints: readonly string[];
  readonly suffix: string;
}

const tableConstraint = /^(?:constraint|primary|unique|check|foreign)$/i;

/** Reads a CREATE TABLE statement. All parts are normalized, so that equal definitions have equal texts. */
function readTableDefinition(sql: string): TableDefinition | undefined {
  const tokens = readSchemaSqlTokenPositions(sql);
  const start = tokens.findIndex(({ text }) => text === '(');
  if (start === -1) return undefined;
  const items: SqlToken[][] = [[]];
  let depth = 1;
  let end = start + 1;
  for (; end < tokens.length; end += 1) {
    const token = tokens[end]!;
    if (token.text === '(') depth += 1;
    if (token.text === ')') depth -= 1;
    if (depth === 0) break;
    if (token.text === ',' && depth === 1) items.push([]);
    else items.at(-1)!.push(token);
  }
  if (items.some((item) => item.length === 0)) return undefined;
  const isConstraint = ([first]: SqlToken[]): boolean => tableConstraint.test(first!.text);
  return {
    header: joinTokens(tokens.slice(0, start)),
    columns: new Map(
      items
        .filter((item) => !isConstraint(item))
        .map((item) => [normalizeSchemaSqlToken(item[0]!.text), joinTokens(item)]),
    ),
    constraints: items
      .filter(isConstraint)
      .map((item) => joinTokens(item))
      .toSorted(),
    suffix: joinTokens(tokens.slice(end + 1)),
  };
}

const constantDefault = new RegExp(
  String.raw`^(?:null|true|false|'(?:[^']|'')*'|"(?:[^"]|"")*"|${blob}|[+-]?\s*(?:0x[\da-f]+|${decimal}))$`,
  'i',
);

/** Tests whether a default, as SQLite lists it, is the same for each row. */
export function hasConstantDefault(expression: string | null): boolean {
  if (expression === null) return true;
  let text = expression.trim();
  while (text.startsWith('(') && text.endsWith(')')) text = text.slice(1, -1).trim();
  return constantDefault.test(text.replaceAll(/(?<=[\da-f])_(?=[\da-f])/gi, ''));
}

interface ColumnInfo {
  readonly name: string;
  readonly notnull: number;
  readonly dflt_value: string | null;
  readonly pk: number;
}

/** Tests whether rows that are written without these columns stay valid. */
function supportsOmittedColumns(
  connection: Database.Database,
  table: string,
  columns: ReadonlyMap<string, string>,
): boolean {
  const infos = connection
    .prepare<[string], ColumnInfo>('SELECT * FROM pragma_table_xinfo(?)')
    .all(table);
  return Array.from(columns).every(([name, definition]) => {
    const info = infos.find((column) => column.name.toLowerCase() === name);
    if (!info || info.pk > 0) return false;
    if (info.dflt_value === null) return info.notnull === 0;
    // The same value in each row could be neither unique nor a valid reference.
    if (/\b(?:unique|references)\b/.test(definition)) return false;
    return info.notnull === 0 || hasConstantDefault(info.dflt_value);
  });
}

/**
 * Tests whether an object of a database serves in place of the expected one. Newer versions of the application may
 * have added columns to a table.
 */
export function isSqliteOpenSchemaCompatible(
  connection: Database.Database,
  open: SchemaObject,
  expected: SchemaObject,
): boolean {
  if (open.type !== expected.type || open.name !== expected.name) return false;
  if (normalizeSql(open.sql) === normalizeSql(expected.sql)) return true;
  if (open.type !== 'table') return false;
  const [present, wanted] = [readTableDefinition(open.sql), readTableDefinition(expected.sql)];
  if (!present || !wanted) return false;
  const isSameTable =
    present.header === wanted.header &&
    present.suffix === wanted.suffix &&
    present.constraints.join('\n') === wanted.constraints.join('\n') &&
    Array.from(wanted.columns).every(([name, column]) => present.columns.get(name) === column);
  if (!isSameTable) return false;
  const added = new Map(Array.from(present.columns).filter(([name]) => !wanted.columns.has(name)));
  return added.size > 0 && supportsOmittedColumns(connection, open.name, added);
}
