import * as z from 'zod';

/** The manual order of the sidebar, which all of a user's computers share. */
export const SIDEBAR_ORDER_PATH = '/api/v1/sidebar/order';

/** The type of the event that is pushed after a change. Its key is the new revision. */
export const SIDEBAR_ORDER_CHANGED = 'order_changed';

/** The type of the event that is pushed after another sort mode was chosen. */
export const SIDEBAR_SORT_CHANGED = 'sort_changed';

/** The ids in each list: "pinned", "recent", "projects", and "tasks:" with the id of a project. */
const sidebarOrderSchema = z.record(z.string().max(300), z.array(z.string().max(300)).max(50_000));
export type SidebarOrder = z.infer<typeof sidebarOrderSchema>;

/** Returns whether an id in the lists of a computer names a project on another one. */
export function isRemoteProjectId(id: string): boolean {
  return id.startsWith('prj_');
}

export const storedSidebarOrderSchema = z.object({
  /** A change names the revision that it is based on, and is refused with status 409 if that is not the latest. */
  revision: z.int().nonnegative(),
  order: sidebarOrderSchema,
});
export type StoredSidebarOrder = z.infer<typeof storedSidebarOrderSchema>;
