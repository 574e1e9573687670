const builtIns: readonly (readonly [owner: object, name: string])[] = [
  [JSON, 'parse'],
  [JSON, 'stringify'],
  [Array.prototype, 'push'],
  [Function.prototype, 'toString'],
];

/**
 * Loads a library that replaces built-in functions by its own for older engines, and puts the built-in ones back.
 * With the replacements, storing a long message would take 30 times as long.
 */
export async function keepBuiltIns<Library>(load: () => Promise<Library>): Promise<Library> {
  const kept = builtIns.map(([owner, name]) => Object.getOwnPropertyDescriptor(owner, name)!);
  try {
    return await load();
  } finally {
    for (const [index, [owner, name]] of builtIns.entries()) {
      Object.defineProperty(owner, name, kept[index]!);
    }
  }
}
