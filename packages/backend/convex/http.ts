import { httpRouter } from 'convex/server'
import { authorizeRoute } from './model/browsers/authorizeRoute'
import { returnRoute } from './model/github/returnRoute'
import { preflight } from './model/http/answers'
import { invitePage, openPage } from './model/http/appLinkPages'
import { callRoute, catalogueRoute } from './model/http/callRoutes'
import { FILES_PATH } from './model/http/fileLinks'
import { fileRoute } from './model/http/fileRoute'
import { finishSignInRoute, startSignInRoute } from './model/http/signInRoutes'
import { METADATA_PATH, mcpRoute, metadataRoute, postOnlyRoute } from './model/mcp/routes'
import { REGISTRY } from './registry'

const http = httpRouter()

http.route({ method: 'POST', path: '/api/v1/call', handler: callRoute(REGISTRY) })
http.route({ method: 'GET', path: '/api/v1/functions', handler: catalogueRoute(REGISTRY) })
http.route({ method: 'POST', path: '/api/v1/cli-sign-in', handler: startSignInRoute })
http.route({ method: 'POST', path: '/api/v1/cli-sign-in/token', handler: finishSignInRoute })
http.route({ method: 'POST', path: '/mcp', handler: mcpRoute(REGISTRY) })
http.route({ method: 'GET', path: '/mcp', handler: postOnlyRoute })
http.route({ method: 'GET', path: METADATA_PATH, handler: metadataRoute })
http.route({ method: 'GET', path: `${METADATA_PATH}/mcp`, handler: metadataRoute })
http.route({ method: 'POST', path: '/hyperbeam/authorize', handler: authorizeRoute })
http.route({ method: 'GET', pathPrefix: FILES_PATH, handler: fileRoute })
http.route({ method: 'GET', path: '/invite', handler: invitePage })
http.route({ method: 'GET', path: '/github/return', handler: returnRoute })
http.route({ method: 'GET', path: '/open', handler: openPage })
http.route({ method: 'OPTIONS', pathPrefix: '/', handler: preflight })

export default http
