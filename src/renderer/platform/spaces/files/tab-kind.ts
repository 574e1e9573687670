/** The kind of the tabs that show files of a space. */
export const spaceFileTabKind = 'space-file';
