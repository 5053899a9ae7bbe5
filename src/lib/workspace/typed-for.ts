/** Whether what is kept under a key was typed for the thread, scope, project or assistant with this id. */
export const isTypedFor = (id: string, key: string): boolean => key.split(/[^\w.-]+/).includes(id);
