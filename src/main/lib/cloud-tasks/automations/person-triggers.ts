import type { Filter } from '#main/lib/scheduled-tasks/tool/automation-input.ts';
import { TAMBLO_PROVIDER_ID } from './event-catalogue.ts';
import { filterKey } from './trigger-filters.ts';

export interface AutomationTrigger {
  /** Set once the trigger is stored. */
  id?: string;
  providerId: string;
  eventType: string;
  config: { targetId?: string; targetIdType?: string };
  filter?: Filter;
}

/** A person as the directory names them. An open id belongs to one application. */
export interface Person {
  id: string;
  id_type: string;
  staff_id?: string;
}

const staffId = 'staffId';
const openId = 'openTambloId';

function keyOf(id: string, idType: string): string {
  return JSON.stringify([idType, id]);
}

/** Maps each person's key to the key of their staff id, where the records leave no doubt who it is. */
export function personAssociations(persons: readonly Person[]): Map<string, string> {
  const staffByKey = new Map<string, Set<string>>();
  const openIdsByStaff = new Map<string, Set<string>>();
  for (const { id, id_type: type, staff_id } of persons) {
    const staff = type === staffId ? id : staff_id;
    if (!staff) continue;
    addTo(staffByKey, keyOf(id, type), staff);
    if (type === openId) addTo(openIdsByStaff, staff, id);
  }
  const associations = new Map<string, string>();
  for (const [key, staffIds] of staffByKey) {
    const [staff] = staffIds;
    const isCertain = staffIds.size === 1 && (openIdsByStaff.get(staff!)?.size ?? 0) <= 1;
    if (isCertain) associations.set(key, keyOf(staff!, staffId));
  }
  return associations;
}

function addTo(sets: Map<string, Set<string>>, key: string, value: string): void {
  const set = sets.get(key) ?? new Set();
  sets.set(key, set.add(value));
}

/** Joins the triggers that fire for the same events of the same person. A stored one stays. */
export function normalizeAutomationPersonTriggers(
  triggers: readonly AutomationTrigger[],
  persons: readonly Person[],
): AutomationTrigger[] {
  const associations = personAssociations(persons);
  const kept = new Map<unknown, AutomationTrigger>();
  for (const trigger of triggers) {
    const key = personKeyOf(trigger, associations) ?? trigger;
    const earlier = kept.get(key);
    if (!earlier || isBetter(trigger, earlier)) kept.set(key, trigger);
  }
  return [...kept.values()];
}

function personKeyOf(
  { providerId, eventType, config, filter }: AutomationTrigger,
  associations: ReadonlyMap<string, string>,
): string | undefined {
  const { targetId, targetIdType = '' } = config;
  const isPerson = [staffId, openId].includes(targetIdType);
  if (providerId !== TAMBLO_PROVIDER_ID || !isPerson || !targetId) return undefined;
  const own = keyOf(targetId, targetIdType);
  const person = associations.get(own) ?? own;
  return JSON.stringify([providerId, eventType, person, filterKey(filter)]);
}

function isBetter(trigger: AutomationTrigger, earlier: AutomationTrigger): boolean {
  if (earlier.id !== undefined) return false;
  const isOpen = ({ config }: AutomationTrigger) => config.targetIdType === openId;
  return trigger.id !== undefined || (isOpen(trigger) && !isOpen(earlier));
}
