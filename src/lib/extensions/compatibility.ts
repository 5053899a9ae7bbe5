/** In an installed copy's manifest: every permission that the extension declared, of which the engine gets fewer. */
export const DECLARED_PERMISSIONS_KEY = 'tdl_declared_permissions';
