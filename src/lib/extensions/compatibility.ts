/** In an installed copy's manifest: every permission that the extension declared, of which the engine gets fewer. */
export const DECLARED_PERMISSIONS_KEY = 'tdl_declared_permissions';
/** There, too, as long as the user has rules for sites: those rules. */
export const SITE_RULES_KEY = 'tdl_site_rules';
