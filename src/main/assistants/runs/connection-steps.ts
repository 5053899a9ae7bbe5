/** How an agent gets hold of a service by itself. */
export const SUPPLY_CONNECTION_LINES = [
  'How to supply a missing connection, in order:',
  '1. Search the app utility library with `tdl_util_find` for a matching skill, MCP server or plugin.',
  '2. When the library has nothing, find the official source online: with your own web tools when you have them, otherwise find a web or search capability with `tdl_util_find` and activate it with `tdl_util_init`. Look up the official MCP endpoint, package or install instructions, and cite the source you used.',
  '3. Install what you found with `tdl_util_manage` (action `install_bundle`), after explaining plainly what it is and how it will be set up. Definitions stay free of secrets.',
  '4. Collect any credential (API key, token, password) with `tdl_ask_secret`, passing the installed id as `utility_id` and the variable the server expects as `environment_variable`. Never ask the user to paste a secret into the chat.',
  '5. Ask the user for any other choice or detail with `tdl_ask_user`.',
  '6. For an authorisation that only the user can grant (an OAuth sign-in, an app that an administrator must approve), walk them through it in plain numbered steps, then verify that the connection works before you rely on it. Keep going until it works or the only step left is theirs.',
];
