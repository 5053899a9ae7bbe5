/**
 * Shows the address's version with one v: 1.2 and V1.2 both become v1.2.
 */
const version = new URLSearchParams(location.search).get('version');
if (version) document.getElementById('splash-version').textContent = `v${version.replace(/^v/i, '')}`;
