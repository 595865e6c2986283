// The keys of apps have moved into the console. Where no script runs, the document itself leads there.
setTimeout(() => location.replace('/market/console/#/keys'), 1200);
