/** A running command as somebody would type it: the folder of its program, such as that of an environment, says little and is long. */
export const asTyped = (command: string): string => command.replace(/^\/(?:[^\s/]+\/)+(?=[^\s/])/, '');
