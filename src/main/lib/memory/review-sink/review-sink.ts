import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { listSkillSummaries } from '../reflection/reflection.ts';
import { AwarenessSinkCoordinator } from './awareness-sink-coordinator.ts';

let coordinator: AwarenessSinkCoordinator | undefined;

export function getAwarenessSinkCoordinator(): AwarenessSinkCoordinator {
  coordinator ??= new AwarenessSinkCoordinator({
    models: getUtilityModelClient(),
    listSkills: listSkillSummaries,
  });
  return coordinator;
}
