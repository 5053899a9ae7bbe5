/** The bridge of windows that must have none: without a script of their own they would get the main one. */
Object.defineProperty(globalThis, '__tdlBlankPreload', { value: true });

export {};
