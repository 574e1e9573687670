import { parseAst } from 'rolldown/parseAst';

interface Node {
  type: string;
  start: number;
  end: number;
  [field: string]: unknown;
}

/** Replaces the source from `start` to `end`. */
interface Edit {
  start: number;
  end: number;
  text: string;
}

/** A constant of a module that holds a data schema. */
interface SchemaConstant {
  statement: Node;
  value: Node;
  uses: Edit[];
  /** How many variables of the module have its name. */
  bindings: number;
}

/**
 * Changes the source of a module so that it builds a data schema when something first uses it, because most runs need
 * few of the thousands that there are. This concerns constants of the module and the inputs of RPC procedures.
 *
 * The constant `a` becomes a function `a$`, and each use of `a` a call. Lines stay the same, so that the positions in
 * logged errors are right.
 */
export function buildSchemasAtFirstUse(source: string): string {
  if (!/\bfrom 'zod|Schema\b|\.input\(/.test(source)) return source;
  const program = parseAst(source, { lang: 'ts' }) as unknown as Node;
  const constants = findSchemaConstants(program);
  const edits: Edit[] = [];
  visit(program, false, (node, parent, isBinding) => {
    if (node.type === 'Identifier') {
      const constant = constants.get(node.name as string);
      if (!constant) return;
      if (isBinding || parent.type === 'ExportSpecifier') constant.bindings += 1;
      else constant.uses.push(toCall(node, parent));
    }
    const [input, ...others] = inputsOf(node);
    if (!input || others.length > 0) return;
    edits.push({ start: input.start, end: input.start, text: 'require.parser(() => (' });
    edits.push({ start: input.end, end: input.end, text: '))' });
  });
  for (const [name, { statement, value, uses, bindings }] of constants) {
    // A second variable of this name may hide the constant.
    if (bindings > 1) continue;
    const lineBreaks = source.slice(statement.start, value.start).replaceAll(/[^\n]/g, '');
    const start = `let ${name}; const ${name}$ = () => (${name} ??= ${lineBreaks}`;
    const exported =
      statement.type === 'ExportNamedDeclaration'
        ? `; Object.defineProperty(exports, '${name}', { enumerable: true, get: ${name}$ })`
        : '';
    edits.push({ start: statement.start, end: value.start, text: start }, ...uses);
    edits.push({ start: value.end, end: value.end, text: `)${exported}` });
  }
  return applyEdits(source, edits);
}

function findSchemaConstants(program: Node): Map<string, SchemaConstant> {
  const constants = new Map<string, SchemaConstant>();
  const roots = new Set<string>();
  for (const statement of program.body as Node[]) {
    if (statement.type === 'ImportDeclaration') {
      const isZod = /^zod\b/.test((statement.source as { value: string }).value);
      for (const { local } of statement.specifiers as { local: { name: string } }[]) {
        if (isZod || local.name.endsWith('Schema')) roots.add(local.name);
      }
      continue;
    }
    const declaration = (statement.declaration ?? statement) as Node;
    if (declaration.type !== 'VariableDeclaration' || declaration.kind !== 'const') continue;
    const [declarator, ...others] = declaration.declarations as { id: Node; init: Node }[];
    const { id, init: value } = declarator!;
    if (others.length > 0 || id.type !== 'Identifier' || !roots.has(rootOf(value))) continue;
    const name = id.name as string;
    roots.add(name);
    constants.set(name, { statement, value, uses: [], bindings: 0 });
  }
  return constants;
}

/** Returns the name at the start of a chain such as `z.string().min(1)`, or an empty string. */
function rootOf(chain: Node): string {
  let node = chain;
  if (node.type === 'Identifier') return '';
  for (;;) {
    const next = node.callee ?? node.object ?? node.expression;
    if (!next) return node.type === 'Identifier' ? (node.name as string) : '';
    node = next as Node;
  }
}

function toCall({ name, start, end }: Node, parent: Node): Edit {
  const call = `${name as string}$()`;
  return { start, end, text: parent.shorthand === true ? `${name as string}: ${call}` : call };
}

/** Returns the arguments of a call of `input`, the method of RPC procedures. */
function inputsOf({ callee, arguments: values }: Node): Node[] {
  const { property } = (callee ?? {}) as { property?: Node };
  return property?.name === 'input' ? (values as Node[]) : [];
}

/** Visits all nodes but types and the names of properties. */
function visit(
  node: Node,
  isBinding: boolean,
  report: (node: Node, parent: Node, isBinding: boolean) => void,
): void {
  for (const [field, value] of Object.entries(node)) {
    const isName = ['key', 'property', 'imported', 'exported', 'label'].includes(field);
    if (isName && node.computed !== true) continue;
    const declares =
      ['id', 'params', 'param', 'local'].includes(field) && node.type !== 'ExportSpecifier';
    const keepsBinding = isBinding && field !== 'right' && field !== 'key';
    for (const child of Array.isArray(value) ? value : [value]) {
      if (!isNode(child)) continue;
      const isType = child.type.startsWith('TS') && !child.expression;
      if (isType) continue;
      report(child, node, declares || keepsBinding);
      visit(child, child.type !== 'BlockStatement' && (declares || keepsBinding), report);
    }
  }
}

function isNode(value: unknown): value is Node {
  return typeof value === 'object' && value !== null && 'type' in value;
}

function applyEdits(source: string, edits: Edit[]): string {
  let result = '';
  let position = 0;
  for (const { start, end, text } of edits.toSorted((a, b) => a.start - b.start)) {
    result += source.slice(position, start) + text;
    position = end;
  }
  return result + source.slice(position);
}
