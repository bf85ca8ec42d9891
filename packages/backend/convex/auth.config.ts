export default { providers: [{ domain: process.env.ROOM_AUTH_ISSUER, applicationID: 'convex' }] }
