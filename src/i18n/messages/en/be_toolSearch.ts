/**
 * Words the answers of a tool search, from hits to refusals. catalogEmpty is a bare word that fits
 * the {catalog} slot of noMatchFound, giving "The catalogue holds: nothing". The session and turn
 * limits have separate texts, so the model can tell which one stopped it.
 */
export default {
  'be_toolSearch.alreadyLoaded': 'The tool {name} is loaded already. Call it.',
  'be_toolSearch.alreadyLoadedMultiple': 'These tools are loaded already: {names}',
  'be_toolSearch.catalogEmpty': 'nothing',
  'be_toolSearch.noMatchFound': 'No tool fits "{query}". The catalogue holds: {catalog}',
  'be_toolSearch.queryRequired': 'Say in "query" what the tool should do.',
  'be_toolSearch.queryTokenTooShort': 'Use at least one word of {minLen} characters or more.',
  'be_toolSearch.sessionLimitExceeded':
    'The search for "{query}" was not made: this conversation has reached its limit of {max} searches.',
  'be_toolSearch.toolsPromoted': 'Found {count}: {names}',
  'be_toolSearch.turnLimitExceeded':
    'The search for "{query}" was not made: this turn has reached its limit of {max} searches.',
};
