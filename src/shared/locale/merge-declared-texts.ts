import * as declaredTexts from './declared-texts.ts';
import type { Texts } from './texts.ts';

type Declared = typeof declaredTexts;
/** A feature's tables, by who needs them. It exports only those that it has. */
type Part = 'pageTexts' | 'mainTexts';
type TablesOf<Name extends Part> = {
  [Feature in keyof Declared]: Declared[Feature] extends Record<Name, infer Table> ? Table : never;
}[keyof Declared];
/** Intersects the members of a union. */
type AllOf<Union> = (Union extends unknown ? (each: Union) => void : never) extends (
  all: infer All,
) => void
  ? All
  : never;

/** Merges the tables that features declare for the same part of the application. */
export function mergeDeclaredTexts<Name extends Part>(name: Name): AllOf<TablesOf<Name>> {
  const features: Partial<Record<Part, Texts>>[] = Object.values(declaredTexts);
  return Object.assign({}, ...features.map((feature) => feature[name])) as AllOf<TablesOf<Name>>;
}
