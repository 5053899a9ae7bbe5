/** Below the configuration root. */
export const VANTLE_REGISTRY_PATH = 'vantles/registry.json';
