// Marlo documents none of its files. What the reader takes for granted about them is in this file and in the columns that
// its queries name, and the test data is written from it.

/** The names of Marlo's folder among the data of applications. */
export const MARLO_APP_NAMES = ['Marlo', '马洛'] as const;

/** Each account of Marlo has a folder below this one in the home folder, whose name begins with "user-". */
export const marloUsersFolder = ['.marlo', 'users'] as const;
export const marloUserPrefix = 'user-';

/** What is in the folder of an account. */
export const marloUserFiles = {
  agentDatabase: 'agent.db',
  skillDatabase: 'skills/skills.db',
  workspaces: 'workspace',
} as const;

/** The folder of the workspaces in which relative references are looked up too. */
export const marloProjectsFolder = 'projects';

/** How a tool says that it has handed a file over. The first group is the path. */
export const MARLO_DELIVERED_FILE_PATTERN = /Delivered file: <([^<>\n]+)>/g;

/** Stands for the project of sessions that have none. */
export const MARLO_UNASSIGNED_PROJECT_ID = 'marlo:unassigned';
