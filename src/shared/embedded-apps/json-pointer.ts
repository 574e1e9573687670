/** Returns the name of a member as a JSON pointer writes it. */
export function escapePointer(segment: string): string {
  return segment.replaceAll('~', '~0').replaceAll('/', '~1');
}
