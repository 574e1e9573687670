import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { parseSync } from 'rolldown/utils';

interface Node {
  type: string;
  name?: unknown;
  value?: unknown;
  [field: string]: unknown;
}

const isTest = /\.test\.tsx?$|[\\/]test[\\/]|[\\/]test-[^\\/]*$/;
/** React and the language itself call these. */
const outsideCallers = new Set(['getDerivedStateFromError', 'throw']);

/**
 * Returns the public methods of classes, as "path#Class.method", whose names stand nowhere else in production code. Two
 * methods of one name count as used together.
 */
export function findUnusedMethods(): string[] {
  const methods: { path: string; name: string }[] = [];
  const uses = new Map<string, number>();
  const count = (name: string, by = 1): void => void uses.set(name, (uses.get(name) ?? 0) + by);
  const files = ['src', 'services'].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((name) =>
      path.join(folder, name),
    ),
  );
  for (const file of files) {
    if (!/\.tsx?$/.test(file) || isTest.test(file)) continue;
    const visit = (value: unknown, owner = ''): void => {
      if (Array.isArray(value)) for (const each of value) visit(each, owner);
      if (!isNode(value)) return;
      const { type, name, value: content } = value;
      if (/^(?:JSX)?Identifier$/.test(type)) count(String(name));
      // A method can be named in a text, such as a key of `Pick`.
      else if (type === 'Literal' && typeof content === 'string') count(content);
      const className =
        type === 'ClassDeclaration' && isNode(value.id) ? String(value.id.name) : owner;
      const { key } = value;
      const isPublic = type === 'MethodDefinition' && isNode(key) && key.type === 'Identifier';
      if (isPublic && value.kind !== 'constructor' && value.override !== true) {
        const method = String(key.name);
        count(method, -1);
        if (!outsideCallers.has(method))
          methods.push({
            path: `${file.replaceAll('\\', '/')}#${className}.${method}`,
            name: method,
          });
      }
      for (const [field, child] of Object.entries(value))
        if (typeof child === 'object' && field !== 'parent') visit(child, className);
    };
    visit(parseSync(file, readFileSync(file, 'utf8')).program.body);
  }
  return methods.filter(({ name }) => uses.get(name) === 0).map(({ path }) => path);
}

function isNode(value: unknown): value is Node {
  return typeof value === 'object' && value !== null && 'type' in value;
}
