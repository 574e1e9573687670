import type { AwarenessSinkConfig } from './sink-config.ts';

/** What a turn consisted of. */
export interface TurnFacts {
  /** The length of what the user wrote. */
  textLength: number;
  toolNames: readonly string[];
}

/** Returns how much a turn counts towards the next review. Short exchanges count little. */
export function scoreTurn(
  { textLength, toolNames }: TurnFacts,
  config: AwarenessSinkConfig['scoring'],
): number {
  const { textLengthUnit, textLengthCap, toolCountUnit, toolCountCap } = config;
  const { toolDiversityThreshold, toolDiversityCap, turnScore } = config;
  const extraTools = new Set(toolNames).size - toolDiversityThreshold + 1;
  return (
    turnScore +
    Math.min(textLengthCap, Math.floor(textLength / textLengthUnit)) +
    Math.min(toolCountCap, Math.floor(toolNames.length / toolCountUnit)) +
    Math.min(toolDiversityCap, Math.max(0, extraTools))
  );
}
